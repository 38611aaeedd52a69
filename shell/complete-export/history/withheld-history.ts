import {compareUtf8} from "#shared/bytes/strict-text.ts";
import {isObjectId} from "#shared/complete-copy/copy-names.ts";
import type {WithheldPath} from "#shared/complete-copy/manifest-records.ts";
import {check, refuse} from "../export-errors.ts";
import type {FinishedRecords, SourceView} from "../export-records.ts";
import {tipsOf} from "../source/source-refs.ts";
import {entriesInCommit} from "./object-stream.ts";

const ANY_OBJECT = /^[0-9a-f]{40} [a-z]+$/;

/** Records for each withheld file whether HEAD has an entry at its path. */
export async function withheldInHead(
  {git, head}: SourceView,
  withheld: FinishedRecords["withheld"],
): Promise<WithheldPath[]> {
  const results =
    git === undefined || head.commit === null ? [] : await entriesInCommit(git, head.commit, withheld);
  return withheld.map(({path, rule}, index) => ({
    path,
    rule,
    inHistory: ANY_OBJECT.test(results[index] ?? ""),
  }));
}

/**
 * Returns the withheld files that are still in the copied history. The user is warned, because anyone with
 * the copy can read them there.
 */
export async function withheldInHistory(
  signal: AbortSignal,
  view: SourceView,
  withheld: readonly WithheldPath[],
  contentWithheld: readonly string[],
): Promise<string[]> {
  const {git} = view;
  const tips = tipsOf(view);
  if (git === undefined || tips.size === 0) return [];

  /** Whether any copied commit contains any of the paths. */
  const held = async (paths: readonly string[]): Promise<boolean> => {
    check(signal);
    // --full-history also visits a merged side branch that added a file and removed it again.
    const {stdout} = await git(["rev-list", "--full-history", "-n", "1", "--stdin"], {
      input: [...tips, "--", ...paths, ""].join("\n"),
      streamed: true,
    });
    const commit = stdout.toString("latin1").trim();
    if (commit !== "" && !isObjectId(commit)) refuse("REPOSITORY_DAMAGED");
    return commit !== "";
  };

  const found: string[] = [];
  const notInHead = withheld.filter(file => !file.inHistory).map(({path}) => path);
  for (const paths of [notInHead, contentWithheld]) {
    // One walk covers the common case, in which none of the paths is in the history.
    if (paths.length === 0 || !(await held(paths))) continue;
    for (const path of paths) if (paths.length === 1 || (await held([path]))) found.push(path);
  }
  return found.sort(compareUtf8);
}
