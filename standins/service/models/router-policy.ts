/** The stand-in router's policy, by keyword. */
import type {StoredMessage} from "../conversation/messages.ts";
import {LIGHT_MODEL, STRONG_MODEL} from "./catalog.ts";

/**
 * The patterns match whole words in any case: "Refactor" matches, "refactoring" does not. This
 * entry is tried before TRIVIAL, so a prompt with both "typo" and "architecture" gets the strong
 * model.
 */
const DEMANDING = {
  pattern: /\b(?:architecture|migrate|redesign|refactor|security)\b/i,
  model: STRONG_MODEL,
  effort: "high",
  confidence: 0.86,
  summary: "A change across several files that needs careful reasoning.",
};

const TRIVIAL = {
  pattern: /\b(?:reword|spelling|typo)\b/i,
  model: LIGHT_MODEL,
  effort: "low",
  confidence: 0.93,
  summary: "A small, local edit with little risk.",
};

/** Undefined for an ordinary request, which keeps the user's settings. */
export const assessRequest = (prompt: string) =>
  [DEMANDING, TRIVIAL].find(({pattern}) => pattern.test(prompt));

/** Only doubtful verdicts are shown on the reply. */
export function checkCompletion(prompt: string, {tools = []}: StoredMessage) {
  // Only the last bash call counts, so a failure that a later successful command follows does not
  // make the verdict fail.
  const lastCommand = tools.findLast(({name}) => name === "bash");
  if (lastCommand?.status === "error") return {verdict: "failed_checks", chip: true};
  if (lastCommand) return {verdict: "verified_complete", chip: false};
  // Without a bash call, a prompt that mentions "tests" is doubtful. The singular "test" does not
  // match.
  return /\btests\b/i.test(prompt) ? {verdict: "unverified", chip: true} : {verdict: "answered", chip: false};
}

const FOCUS_BY_TOOL = new Map([
  ["write", "implement"],
  ["edit", "implement"],
  ["bash", "verify"],
]);

export function focusPathOf({tools = []}: StoredMessage) {
  // At most 63 tools are kept, so the closing answer step brings the path to 64 at most. Tools
  // without an entry in the map count as "inspect".
  const steps = tools.slice(0, 63).map(({name}) => ({
    f: FOCUS_BY_TOOL.get(name) ?? "inspect",
    adm: "yes",
    obs: {kind: "tool", names: [name], more: 0},
  }));
  return [...steps, {f: "answer", adm: "n/a", obs: {kind: "end"}}].map((step, index) => ({
    s: index + 1,
    ...step,
  }));
}
