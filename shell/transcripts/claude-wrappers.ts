/** What Claude Code writes into a user's rows that the user did not type. */
const NAME =
  "system-reminder|task-notification|command-[a-z-]+|local-command-[a-z-]+|bash-(?:input|stdout|stderr)|user-prompt-submit-hook";
const OPENING = new RegExp(`<(${NAME})(?=[\\s>])`, "g");
const CLOSING = new RegExp(`</(${NAME})>`, "g");
const UNCLOSED = new RegExp(`<(?:${NAME})`);

/**
 * What is left of a user's text without those blocks; one that was never closed takes all that follows. The text is
 * gone through once for each kind of tag, however many of them it holds.
 */
export function withoutWrappers(text: string): string {
  const closings = closingTags(text);
  let typed = "";
  let from = 0;
  let tagEnd = -1;
  for (const {index, 1: name = ""} of text.matchAll(OPENING)) {
    if (index < from) continue;
    if (tagEnd < index) tagEnd = text.indexOf(">", index);
    if (tagEnd === -1) break;
    const tags = closings.get(name) ?? [];
    while (tags.length > 0 && (tags.at(-1) ?? 0) < tagEnd) tags.pop();
    const closing = tags.at(-1);
    if (closing === undefined) continue;
    typed += text.slice(from, index);
    from = closing + `</${name}>`.length;
  }
  typed += text.slice(from);
  const unclosed = typed.search(UNCLOSED);
  return unclosed === -1 ? typed : typed.slice(0, unclosed);
}

/** Where the closing tags of each name stand, the first one last. */
function closingTags(text: string): ReadonlyMap<string, number[]> {
  const tags = new Map<string, number[]>();
  for (const {index, 1: name = ""} of text.matchAll(CLOSING)) {
    const known = tags.get(name);
    if (known) known.push(index);
    else tags.set(name, [index]);
  }
  for (const positions of tags.values()) positions.reverse();
  return tags;
}
