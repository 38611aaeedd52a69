/*
 * Turns the receipt of a folder import into the content of a notice about what did not come across
 * as it was, or into null when there is nothing to tell. The receipt is parsed leniently first,
 * then withheld files are sorted by whether the Git history still holds them, and files that are
 * counted but not named are totalled. Rejected conversations and GitHub lines are added by
 * separate functions, which accept null and can therefore start a notice on their own. The
 * functions return new objects and leave the notice they are given unchanged.
 */
import * as z from "zod/mini";
import type {FullImportReceipt} from "#shared/bridge/project-copies.ts";
import {
  booleanOrFalse,
  filteredList,
  lenient,
  lenientList,
  nonEmptyString,
  stringOrEmpty,
  withFallback,
} from "#shared/service/lenient.ts";
import {compareText} from "#src/lib/text/compare-text.ts";
import {countText} from "#src/lib/text/text-limits.ts";

/** What an import did not carry over as it is. */
export interface ImportNoticeContent {
  readonly roomId: string;
  /** Credential files that were left out of the files, though the Git history may still hold them. */
  readonly withheld: readonly {readonly path: string; readonly inHistory: boolean}[];
  /**
   * How many more files were withheld than the receipt names, for credential files and content
   * files together.
   */
  readonly withheldUnlisted: number;
  /** The history may hold credentials, and the receipt does not say which. */
  readonly historyCaveat: boolean;
  readonly filteredNotCopied: readonly string[];
  /** Files withheld for their content that the history does not hold. */
  readonly contentWithheld: readonly string[];
  readonly foldersNotCopied: readonly string[];
  readonly gitNotCarried: readonly string[];
  /** The names of sessions that the service refused for containing a private key. */
  readonly conversationsRejected: readonly string[];
  readonly github: readonly string[];
}

const paths = lenientList(nonEmptyString);
/**
 * Anything but a positive integer is read as 0, so the arithmetic below needs no further checks.
 */
const count = withFallback(z.int().check(z.positive()), 0);

/** Lenient, because the shell may be older or newer than the renderer. */
const receiptSchema = z.object({
  withheld: lenientList(z.object({path: nonEmptyString, inHistory: booleanOrFalse})),
  historyHoldsWithheld: lenient(filteredList(nonEmptyString)),
  contentWithheld: paths,
  withheldCount: count,
  contentWithheldCount: count,
  head: lenient(z.object({commit: stringOrEmpty})),
  commitCount: count,
  filteredNotCopied: paths,
  foldersNotCopied: paths,
  refsNotCarried: lenientList(z.object({name: stringOrEmpty, reason: z.string()})),
  stashCount: count,
});

function gitNotCarriedLines(refs: FullImportReceipt["refsNotCarried"], stashCount: number): string[] {
  // A stash may be known from the count, from a ref, or from both, and still gives a single line.
  // With only the ref the number is unknown, so the line reads "stashed changes (git stash)".
  const hasStash = stashCount > 0 || refs.some(({reason}) => reason === "stash");
  const stash = stashCount > 0 ? countText(stashCount, "stashed change") : "stashed changes";
  // Refs without a name, and refs with any other reason, are left out of the notice.
  const others = refs
    .filter(({name, reason}) => name && reason === "other-namespace")
    .map(({name}) => (name.startsWith("refs/notes/") ? `Git notes (${name})` : name));
  return hasStash ? [`${stash} (git stash)`, ...others] : others;
}

/** Returns null when there is nothing to report. */
export function importNoticeFor(roomId: string, raw: Partial<FullImportReceipt>): ImportNoticeContent | null {
  const receipt = receiptSchema.parse(raw);
  const {filteredNotCopied, foldersNotCopied, historyHoldsWithheld} = receipt;
  // Without a list from the receipt this set is empty and no file moves to the history side;
  // historyCaveat then stands in for the missing detail.
  const historyPaths = new Set(historyHoldsWithheld);

  const contentInHistory = receipt.contentWithheld.filter(path => historyPaths.has(path));
  const contentWithheld = receipt.contentWithheld.filter(path => !historyPaths.has(path));
  const withheld = [
    ...receipt.withheld.map(({path, inHistory}) => ({path, inHistory: inHistory || historyPaths.has(path)})),
    ...contentInHistory.map(path => ({path, inHistory: true})),
  ];
  // Only a merge of the two lists needs sorting; otherwise the receipt's own order stands.
  if (contentInHistory.length > 0) withheld.sort((a, b) => compareText(a.path, b.path));
  // Compares with the receipt's lists, not the regrouped ones, where moved content files would
  // distort the result. With 5 counted and 3 listed, 2 are unlisted. Each difference is clamped
  // separately, because a missing count with 3 listed files would give -3 and cancel the other
  // sum.
  const withheldUnlisted =
    Math.max(0, receipt.withheldCount - receipt.withheld.length) +
    Math.max(0, receipt.contentWithheldCount - receipt.contentWithheld.length);
  const gitNotCarried = gitNotCarriedLines(receipt.refsNotCarried, receipt.stashCount);

  const hasWithheld = withheld.length + withheldUnlisted + contentWithheld.length > 0;
  if (!hasWithheld && filteredNotCopied.length + foldersNotCopied.length + gitNotCarried.length === 0)
    return null;
  // An empty history list is still truthy, so it counts as an answer and raises no caveat; only an
  // absent one does.
  const hasHistory = Boolean(receipt.head?.commit) || receipt.commitCount > 0;
  return {
    roomId,
    withheld,
    withheldUnlisted,
    historyCaveat: !historyHoldsWithheld && hasHistory && hasWithheld,
    filteredNotCopied,
    contentWithheld,
    foldersNotCopied,
    gitNotCarried,
    conversationsRejected: [],
    github: [],
  };
}

const EMPTY_NOTICE = {
  withheld: [],
  withheldUnlisted: 0,
  historyCaveat: false,
  filteredNotCopied: [],
  contentWithheld: [],
  foldersNotCopied: [],
  gitNotCarried: [],
  conversationsRejected: [],
  github: [],
} as const;

export function withRejectedConversation(
  notice: ImportNoticeContent | null,
  roomId: string,
  name: string,
): ImportNoticeContent {
  const content = notice ?? {roomId, ...EMPTY_NOTICE};
  // The set keeps one mention of a name that is rejected twice, in the order of first rejection.
  return {...content, conversationsRejected: [...new Set(content.conversationsRejected).add(name)]};
}

export function withGithubLines(
  notice: ImportNoticeContent | null,
  roomId: string,
  github: readonly string[],
): ImportNoticeContent | null {
  // The spread order matters: an existing notice overrides the empty defaults and the room id, and
  // the new lines replace its earlier GitHub lines. An empty list leaves those earlier lines in
  // place.
  return github.length > 0 ? {roomId, ...EMPTY_NOTICE, ...notice, github} : notice;
}
