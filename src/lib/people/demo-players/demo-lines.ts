/*
 * Holds the simulated players' lines and picks one without any randomness: greetings and idle
 * lines by a running index, replies by matching the user's text against an ordered rule list.
 */
import type {DemoTarget} from "./demo-targets.ts";

export const DEMO_GREETINGS = [
  "Hey, I’m here! Mind if I look around?",
  "Hey! What are we making today?",
  "Just joined. I’ll follow along for a bit.",
  "Oh hey — show me what you’ve been working on.",
] as const;

/** The first matching rule wins. */
const REPLIES: readonly (readonly [RegExp, string])[] = [
  [/\b(?:hi|hey|hello)\b/i, "Hey! I’m here. Show me what you’re working on."],
  [
    /\b(?:preview|design|layout|colou?r)\b/i,
    "Let’s look at the preview together. Which part are you thinking about?",
  ],
  [/\b(?:bug|error|broken|fix)\b/i, "Can you show me where it happens? I’ll follow along."],
  [/\b(?:code|file|function)\b/i, "Open that file — I’ll take a look with you."],
  [/\?/, "Let’s try it and see how it feels. What would you change first?"],
];

/** The entry at `index`, wrapping around. */
export const cycle = (list: readonly [string, ...string[]], index: number): string =>
  list[index % list.length] ?? list[0];

/**
 * Builds the lines on each call because the first `code` line includes the target's label, if it
 * has one.
 */
export function demoIdleLine({kind, label}: DemoTarget, turn: number): string {
  const lines = {
    code: [
      label ? `Taking a look at ${label}.` : "Let me read through this bit.",
      "Mind scrolling a little? I want to see what comes next.",
      "I’d try a small change first and see how it feels.",
    ],
    preview: [
      "Looking at the preview with you.",
      "I wonder how this feels on a smaller screen.",
      "Can we try that interaction once more?",
    ],
    chat: [
      "Catching up on the conversation.",
      "What do you want to try next?",
      "Let’s try one thing at a time.",
    ],
    workspace: [
      "I’m here — what are we working on?",
      "Just looking around with you.",
      "Which part should we look at next?",
    ],
  } as const;
  // With three lines per kind, turn 4 gives index 1, the second line.
  return cycle(lines[kind], turn);
}

export function demoReplyTo(text: string): string {
  // Order decides between several matches: “Can you show me the code?” gets the code reply, not
  // the one for questions. The patterns have no `g` flag, so `test` keeps no position between
  // calls.
  const rule = REPLIES.find(([pattern]) => pattern.test(text));
  return rule?.[1] ?? "Got it. I’m following along — show me the next bit.";
}
