/** Tags of the blocks that Claude Code injects into user rows. */
const NAME =
  "system-reminder|task-notification|command-[a-z-]+|local-command-[a-z-]+|bash-(?:input|stdout|stderr)|user-prompt-submit-hook";
const OPENING = new RegExp(`<(${NAME})(?=[\\s>])`, "g");
const CLOSING = new RegExp(`</(${NAME})>`, "g");
const UNCLOSED = new RegExp(`<(?:${NAME})`);

/** Removes injected blocks; an unclosed one extends to the end. Linear in the text, however many tags it has. */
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

/** Indexes the closing tags by name, in reverse order so that the next one can be popped. */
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
