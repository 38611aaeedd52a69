import {diff} from "@codemirror/merge";

/** Replaces the part between two offsets of a text. In a list, all offsets are those of the text before the changes. */
export interface TextChange {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

interface Line {
  readonly text: string;
  readonly from: number;
  readonly to: number;
}

/** A line that both texts have. */
interface Anchor {
  readonly before: Line;
  readonly after: Line;
  readonly previous?: Anchor | undefined;
}

/** Lines are compared only up to this length. The difference of longer texts is estimated, in a fraction of the time. */
const MAX_LINES_LENGTH = 1_000_000;
/** How many characters two replaced parts may differ by before their difference is only estimated. */
const SCAN_LIMIT = 500;

/** The lengths of the common start and end, which never overlap. */
function commonEnds(before: string, after: string) {
  const shortest = Math.min(before.length, after.length);
  let start = 0;
  while (start < shortest && before.charCodeAt(start) === after.charCodeAt(start)) start++;
  let end = 0;
  const isSameBeforeEnd = () =>
    before.charCodeAt(before.length - end - 1) === after.charCodeAt(after.length - end - 1);
  while (end < shortest - start && isSameBeforeEnd()) end++;
  return {start, end};
}

/** Leaves out indentation and line endings, so that a line is found again when only these have changed. */
function linesIn(text: string, from: number, to: number): Line[] {
  const lines: Line[] = [];
  let start = from;
  for (const line of text.slice(from, to).split(/(?<=\n)/)) {
    const trimmed = line.trim();
    const trimmedFrom = start + line.length - line.trimStart().length;
    lines.push({text: trimmed, from: trimmedFrom, to: trimmedFrom + trimmed.length});
    start += line.length;
  }
  return lines;
}

function uniqueLines(lines: readonly Line[]): Map<string, Line | undefined> {
  const unique = new Map<string, Line | undefined>();
  for (const line of lines) unique.set(line.text, unique.has(line.text) ? undefined : line);
  return unique;
}

/** The longest series of lines that are unique in both texts and in the same order: a patience diff. */
function findAnchors(before: readonly Line[], after: readonly Line[]): Anchor[] {
  const candidates = uniqueLines(after);
  /** At index n, the series of n + 1 anchors that ends first. */
  const series: Anchor[] = [];
  for (const line of uniqueLines(before).values()) {
    const match = line && candidates.get(line.text);
    if (!match) continue;
    let [low, high] = [0, series.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((series[middle]?.after.from ?? 0) < match.from) low = middle + 1;
      else high = middle;
    }
    series[low] = {before: line, after: match, previous: series[low - 1]};
  }
  const anchors: Anchor[] = [];
  for (let anchor = series.at(-1); anchor; anchor = anchor.previous) anchors.push(anchor);
  return anchors.reverse();
}

/** Finds the changes between two versions of a text, in O(n log n). Unchanged lines stay out of them where possible. */
export function diffTexts(before: string, after: string): TextChange[] {
  if (before === after) return [];
  const common = commonEnds(before, after);
  const start = before.slice(0, common.start).lastIndexOf("\n") + 1;
  const lastLine = before.indexOf("\n", before.length - common.end);
  const end = lastLine < 0 ? 0 : before.length - lastLine - 1;
  const [beforeEnd, afterEnd] = [before.length - end, after.length - end];

  const changes: TextChange[] = [];
  let [from, afterFrom] = [start, start];
  const addUntil = (to: number, afterTo: number) => {
    const [removed, inserted] = [before.slice(from, to), after.slice(afterFrom, afterTo)];
    if (removed === inserted) return;
    for (const {fromA, toA, fromB, toB} of diff(removed, inserted, {scanLimit: SCAN_LIMIT}))
      changes.push({from: from + fromA, to: from + toA, insert: inserted.slice(fromB, toB)});
  };
  const anchors =
    Math.max(beforeEnd, afterEnd) - start < MAX_LINES_LENGTH
      ? findAnchors(linesIn(before, start, beforeEnd), linesIn(after, start, afterEnd))
      : [];
  for (const anchor of anchors) {
    addUntil(anchor.before.from, anchor.after.from);
    [from, afterFrom] = [anchor.before.to, anchor.after.to];
  }
  addUntil(beforeEnd, afterEnd);
  return changes;
}
