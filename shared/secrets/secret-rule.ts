import type {Span} from "./spans.ts";

/** Finds the secrets that belong to some words. Words are ASCII in lower case, and are found in either case. */
export interface SecretRule {
  readonly words: readonly string[];
  /** The secrets that belong to the word between `start` and `end`, in their order. */
  readonly find: (text: string, start: number, end: number) => readonly Span[];
}

/** Where a sticky pattern ends that matches at an index; nothing where it does not. */
export function endOfMatch(pattern: RegExp, text: string, index: number): number | undefined {
  pattern.lastIndex = index;
  return pattern.test(text) ? pattern.lastIndex : undefined;
}

/** The span that a sticky pattern matches at an index. */
export function spanAt(pattern: RegExp, text: string, start: number | undefined): readonly Span[] {
  const end = start === undefined ? undefined : endOfMatch(pattern, text, start);
  return start === undefined || end === undefined ? [] : [{start, end}];
}
