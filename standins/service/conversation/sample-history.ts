/*
 * Generates a made-up conversation from a handful of templates, with no randomness or clock, so
 * that equal arguments give equal messages. `sampleExchange` picks a template and a subject by
 * index, and `sampleHistory` turns each exchange into two messages, a prompt by the given author
 * and a reply by the assistant. Times are counted back from `endsAt`, so the array is already in
 * chronological order.
 */
import type {User} from "../accounts/accounts.ts";
import type {StoredMessage} from "./messages.ts";

const MINUTE_MS = 60_000;

const SUBJECTS = ["sightings", "tides", "weather", "feeding", "visitors", "nests", "photos"];

/** A prompt and its reply about `subject`. They differ in length and cover the common kinds of markdown. */
const EXCHANGES: readonly ((subject: string) => readonly [prompt: string, reply: string])[] = [
  subject => [
    `Why is the ${subject} list slow to open?`,
    `It sorts the whole list on **every render**. I moved the sort into \`load()\`, so it runs once per response:

\`\`\`ts
export async function load(signal: AbortSignal): Promise<Entry[]> {
  const response = await fetch("/api/${subject}", {signal});
  const entries: Entry[] = await response.json();
  return entries.toSorted((a, b) => b.time - a.time);
}
\`\`\`

The page now opens without a visible delay, even with a year of entries.`,
  ],
  subject => [
    `What is left to do for the ${subject} page?`,
    `### Still open

1. An empty state for a day without ${subject}.
2. Keyboard support in the date picker, which *traps the focus* at the moment.
3. A test for the change to daylight saving time.

I would start with the second, because it blocks people from using the page at all.`,
  ],
  subject => [`Rename the ${subject} heading to match the menu.`, "Done. Both now use the same label."],
  subject => [
    `Compare the ways to store the ${subject} data.\nWe have a few thousand rows, and it has to work offline.`,
    `| Option | Works offline | Effort |
| --- | --- | --- |
| A JSON file | Yes | Small |
| IndexedDB | Yes | Medium |
| A hosted database | No | Large |

A JSON file is enough for now. Move to IndexedDB once saving the whole file takes noticeably long.`,
  ],
];

/** The `index`-th exchange of an endless, deterministic conversation. */
export function sampleExchange(index: number): readonly [prompt: string, reply: string] {
  // Both lists wrap around independently. Index 9 gives template 9 % 4 = 1 and subject 9 % 7 = 2,
  // "weather". As 4 and 7 share no factor, a pair of template and subject returns only after 28
  // exchanges; a list length with a common factor would shorten that. The fallbacks satisfy the
  // type checker and are not reached for whole numbers from 0.
  return EXCHANGES[index % EXCHANGES.length]?.(SUBJECTS[index % SUBJECTS.length] ?? "") ?? ["", ""];
}

interface SampleHistoryOptions {
  readonly threadId: string;
  readonly author: User;
  readonly count: number;
  /** When the last message was written, in epoch milliseconds. */
  readonly endsAt: number;
  /** Marks every message as copied from a local coding tool. */
  readonly imported?: boolean;
}

/** Alternating prompts and replies, oldest first, with the ids `<threadId>-<index>`. */
export function sampleHistory({
  threadId,
  author,
  count,
  endsAt,
  imported,
}: SampleHistoryOptions): StoredMessage[] {
  const importedAt = new Date(endsAt).toISOString();
  const origin = {tool: "codex", sessionId: threadId, importedAt} as const;
  return Array.from({length: count}, (_, index) => {
    // Messages 6 and 7 both take exchange 3, one its prompt and the other its reply. An odd
    // `count` therefore ends with an unanswered prompt.
    const [prompt, reply] = sampleExchange(Math.floor(index / 2));
    // With a `count` of 4, the messages are created 4, 3, 2 and 1 minutes before `endsAt`. A reply
    // completes 12 seconds after its creation, so it is finished before the next prompt and before
    // `endsAt`.
    const time = endsAt - (count - index) * MINUTE_MS;
    const id = `${threadId}-${index}`;
    const common = {
      id,
      threadId,
      status: "complete",
      createdAt: new Date(time).toISOString(),
      ...(imported && {origin}),
    } as const;
    if (index % 2 === 0)
      return {...common, role: "user", content: prompt, authorId: author.id, authorName: author.name};
    return {
      ...common,
      role: "assistant",
      content: reply,
      authorId: "assistant",
      authorName: "Lumora AI",
      completedAt: new Date(time + 12_000).toISOString(),
      tools: [
        {id: `${id}-read`, name: "read", title: "read: src/list.ts", status: "complete", output: "48 lines"},
      ],
    };
  });
}
