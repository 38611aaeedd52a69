const TERMINAL_ESCAPES = /\x1b(?:\[[0-9;?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[@-_])/g;
const INVISIBLE_CHARACTERS = /[\u202a-\u202e\u2066-\u2069\u200b-\u200f\u2028\u2029\ufeff]/g;

/** Advice to run a command, which makes no sense next to a Connect button. */
const TERMINAL_ADVICE =
  /(?:Fix:|[;,]?\s*(?:then |once [^,;]*, )?run tobble (?:connect|disconnect|hooks)\b).*/is;
const GITHUB_ONLY_REMARK = /\sTobble sync supports GitHub only for now\.$/;
const PRIVACY_NOTE = /^(?:This repository is public|Couldn't confirm the repository is private)\b/;
const LISTED_FILE = /^ {2}(?!\.\.\. and \d+ more$)\S/;

/** Limits the text that the unanchored patterns scan; far more than is ever shown. */
const MAX_SCANNED_LENGTH = 1024;
export const LONG_LINE_LENGTH = 400;

const linesOf = (text: string) => text.split(/\r?\n/);

/** Reduces untrusted text to one printable line of at most `max` UTF-16 code units. */
export function oneLine(value: string, max = 240): string {
  return value
    .replaceAll(TERMINAL_ESCAPES, "")
    .replaceAll(INVISIBLE_CHARACTERS, "")
    .replaceAll(/[\p{Cc}\s]+/gu, " ")
    .trim()
    .slice(0, max)
    .replace(/[\ud800-\udbff]$/, "");
}

/** The CLI's first error line as a sentence for the Lobby. */
export function firstLine(stderr: string): string {
  const sentence = (linesOf(stderr).find(line => line.trim()) ?? "")
    .trim()
    .slice(0, MAX_SCANNED_LENGTH)
    .replace(/^tobble:\s*/, "")
    .replace(TERMINAL_ADVICE, "")
    .trimEnd()
    .replace(GITHUB_ONLY_REMARK, "")
    .replace(/[\s:;,]+$/, "");
  return oneLine(/[^.!?]$/.test(sentence) ? `${sentence}.` : sentence);
}

/** The first three files that a refusal lists on indented lines. */
export function listedFiles(stderr: string): string[] {
  return linesOf(stderr)
    .filter(line => LISTED_FILE.test(line))
    .slice(0, 3)
    .map(line => oneLine(line, 80));
}

/** The remarks of a successful connect. */
export function connectRemarks(stdout: string) {
  const firstMatch = (pattern: RegExp) => {
    const line = linesOf(stdout).find(line => pattern.test(line));
    return line === undefined ? null : oneLine(line, LONG_LINE_LENGTH);
  };
  return {warning: firstMatch(/^Warning: /), note: firstMatch(PRIVACY_NOTE)};
}
