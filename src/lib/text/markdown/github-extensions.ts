import type {MarkdownIt, StateCore, StateInline} from "markdown-it";

/**
 * What GitHub Flavored Markdown has beyond the parser's own syntax: strikethrough with a single tilde, task lists, and
 * links to `www.` addresses.
 */
export function parseGithubExtensions({core, inline, linkify}: MarkdownIt): void {
  inline.ruler.at("strikethrough", parseTildes);
  inline.ruler2.at("strikethrough", strikeBetweenTildes);
  core.ruler.after("inline", "tasks", parseTasks);

  linkify.set({urlAuth: true});
  // A mail address may follow other characters, as in `user.email=ada@lumora.test`.
  const mailName = /(?<![\w.+/-])([\w.+-]+)$/;
  linkify.re.get_mail_name_validator = () => mailName;

  // `vite@8.4.6` is a package, not a mail address.
  const {match} = linkify;
  linkify.match = text =>
    match.call(linkify, text)?.filter(({schema, url}) => schema !== "mailto:" || !/\d$/.test(url)) ?? null;

  // Of the parser's other schemes, GitHub links only these.
  for (const scheme of ["//", "ftp:"]) linkify.add(scheme, null);
  for (const scheme of ["http:", "https:"])
    linkify.add(scheme, {
      validate: (text, start, {re}) => addressLength(re.get_http_validator(), text, start),
    });
  linkify.add("www.", {
    validate: (text, start, {re}) =>
      addressLength(re.get_relative_proto_validator(), text, start - "www.".length) - "www.".length,
    normalize: match => {
      match.url = `http://${match.url}`;
    },
  });
}

/** One or two tildes. Their delimiters have a negative marker, so that a pair must have the same length. */
function parseTildes(state: StateInline, silent: boolean): boolean {
  if (silent || state.src.charAt(state.pos) !== "~") return false;
  const {length, can_open: open, can_close: close} = state.scanDelims(state.pos, true);
  state.push("text", "", 0).content = "~".repeat(length);
  state.pos += length;
  if (length <= 2)
    state.delimiters.push({marker: -length, token: state.tokens.length - 1, end: -1, open, close});
  return true;
}

function strikeBetweenTildes({delimiters, tokens, tokens_meta}: StateInline): void {
  for (const group of [delimiters, ...tokens_meta.map(meta => meta?.delimiters ?? [])])
    for (const {marker, token, end} of group) {
      const opening = tokens[token];
      const closing = tokens[group[end]?.token ?? -1];
      if (marker >= 0 || !opening || !closing) continue;
      Object.assign(opening, {type: "del_open", tag: "del", nesting: 1, content: ""});
      Object.assign(closing, {type: "del_close", tag: "del", nesting: -1, content: ""});
    }
}

/** Turns the `[x]` at the start of a list item into a checkbox. */
function parseTasks({tokens, Token}: StateCore): void {
  for (const [index, item] of tokens.entries()) {
    const {type, content = "", children} = tokens[index + 2] ?? {};
    const text = children?.[0];
    const mark = /^\[([ x])\]\s/i.exec(content)?.[1];
    if (item.type !== "list_item_open" || type !== "inline" || text?.type !== "text" || !mark) continue;
    item.attrs = [["className", "task-list-item"]];
    text.content = text.content.slice("[x]".length);
    const checkbox = new Token("checkbox", "input", 0);
    if (mark !== " ") checkbox.attrs = [["checked", "checked"]];
    children?.unshift(checkbox);
  }
}

/** The length of the address at `start`, without trailing characters that more likely format the text around it. */
function addressLength(pattern: RegExp, text: string, start: number): number {
  pattern.lastIndex = start;
  const address = pattern.exec(text)?.[0] ?? "";
  let end = address.length;
  while (end > 0 && "*_~".includes(address.charAt(end - 1))) end--;
  return end;
}
