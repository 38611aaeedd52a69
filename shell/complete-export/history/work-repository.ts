import {mkdir, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {
  commitCountInputs,
  FULL_PROJECT_PART_FILES,
  isObjectId,
  type PeeledRef,
  WORKING_REF,
} from "#shared/complete-copy/copy-names.ts";
import type {ManifestFile, ManifestWorking} from "#shared/complete-copy/manifest-records.ts";
import {IDENT} from "#shared/import-identity.ts";
import {refuse} from "../export-errors.ts";
import {gitEnvironment, runGit} from "../export-git.ts";
import type {ExportSession, ExportSource, ReadDiskRecord, SourceView} from "../export-records.ts";
import {createBundle} from "./bundle-files.ts";
import {findObjects} from "./object-stream.ts";
import {assertTree, treeListing, treeMatches, type WorkGit, writeBlobs} from "./object-writes.ts";

/**
 * The private repository in which an attempt creates the objects that the source lacks. All objects are
 * written before the source's object store is added as an alternate: when asked to write an object that an
 * alternate already has, Git updates that file's mtime, and the source must stay untouched.
 */

const WORKING_MESSAGE = `Lumora import: uncommitted work

Files that were changed, added or not yet committed in the original folder
when it was copied to Lumora. Credential files were left out.
`;

/** The history's share of the packing progress when a working bundle follows. */
const HISTORY_SHARE = 0.9;

export interface WorkRepository {
  readonly git: WorkGit;
  /** The attempt's private folder, which contains the repository. */
  readonly control: string;
}

export async function createWorkRepository(
  {signal}: ExportSession,
  control: string,
  template: string,
): Promise<WorkRepository> {
  const repository = join(control, "work.git");
  const create = ["init", "--bare", "--quiet", `--template=${template}`, "--object-format=sha1", repository];
  await runGit(signal, create, {cwd: control, env: gitEnvironment(control), failure: "INTERNAL"});
  const index = {GIT_INDEX_FILE: join(control, "work.index")};
  // Stream large files; Git would otherwise load several at once to search for deltas.
  const settings = [`--git-dir=${repository}`, "-c", "core.bigFileThreshold=16m"];
  const git: WorkGit = (args, {extraEnv, ...options} = {}) =>
    runGit(signal, [...settings, ...args], {
      failure: "INTERNAL",
      ...options,
      cwd: control,
      env: gitEnvironment(control, {...index, ...extraEnv}),
    });
  return {git, control};
}

/**
 * Returns the commit that contains the copied files: HEAD if its tree matches exactly, otherwise a new commit
 * on top of it. Afterwards the source's objects are attached and nothing more may be written.
 */
export async function buildWorkingCommit(
  session: ExportSession,
  source: ExportSource,
  {head, git}: SourceView,
  {git: work, control}: WorkRepository,
  files: readonly ManifestFile[],
  missing: readonly ReadDiskRecord[],
): Promise<ManifestWorking> {
  await writeBlobs(session.signal, work, control, source.toplevel, missing);
  const listing = treeListing(files);
  const parent = head.commit;
  if (source.kind === "git" && git !== undefined && parent !== null) {
    const tree = objectId(await git(["rev-parse", "-q", "--verify", `${parent}^{tree}`]));
    if (await treeMatches(git, tree, listing)) {
      await attachObjects(control, source.objects);
      return {kind: "clean", commit: parent, tree};
    }
  }
  await work(["update-index", "-z", "--index-info"], {input: listing, streamed: true});
  // The source's blobs are not visible until its objects are attached.
  const tree = objectId(await work(["write-tree", "--missing-ok"]));
  const text = commitText(tree, parent, Math.floor(session.now() / 1000));
  const commit = objectId(await work(["hash-object", "-t", "commit", "-w", "--stdin"], {input: text}));
  if (source.kind === "git") await attachObjects(control, source.objects);
  await assertTree(work, tree, files, listing);
  return {kind: "snapshot", commit, tree, parent};
}

function objectId({stdout}: {readonly stdout: Buffer}): string {
  const oid = stdout.toString("latin1").trim();
  return isObjectId(oid) ? oid : refuse("INTERNAL");
}

/** Deterministic for the same tree, parent and second. */
function commitText(tree: string, parent: string | null, seconds: number): string {
  const person = `${IDENT} ${seconds} +0000`;
  const lines = [`tree ${tree}`, ...(parent === null ? [] : [`parent ${parent}`])];
  return [...lines, `author ${person}`, `committer ${person}`, "", WORKING_MESSAGE].join("\n");
}

async function attachObjects(control: string, objects: string): Promise<void> {
  const info = join(control, "work.git", "objects", "info");
  await mkdir(info, {recursive: true, mode: 0o700});
  await writeFile(join(info, "alternates"), `${objects}\n`, {flag: "wx", mode: 0o600});
}

/**
 * Counts the carried commits. Also verifies that every carried ref's object exists and that every branch
 * points to a commit.
 */
export async function countCommits(
  work: WorkGit,
  {refs: {carried}, head}: Pick<SourceView, "refs" | "head">,
): Promise<number> {
  const failure = "REPOSITORY_DAMAGED";
  // "^{}" peels nested tags on every version of Git.
  const results = await findObjects(
    work,
    carried.map(({oid}) => `${oid}^{}`),
  );
  const peeled = carried.map(({name, oid}, index): PeeledRef => {
    const [found = "", peeledType = ""] = results[index]?.split(" ") ?? [];
    const lostBranch = name.startsWith("refs/heads/") && (found !== oid || peeledType !== "commit");
    return isObjectId(found) && !lostBranch ? {oid, peeled: found, peeledType} : refuse(failure);
  });
  let commits: string[];
  try {
    commits = commitCountInputs(peeled, head.commit);
  } catch {
    refuse(failure);
  }
  if (commits.length === 0) return 0;
  const input = `${commits.join("\n")}\n`;
  const {stdout} = await work(["rev-list", "--count", "--stdin"], {input, streamed: true, failure});
  const count = stdout.toString("latin1").trim();
  return /^\d+$/.test(count) && Number.isSafeInteger(Number(count)) ? Number(count) : refuse("INTERNAL");
}

export const hasHistory = ({refs, head}: Pick<SourceView, "refs" | "head">) =>
  refs.carried.length > 0 || head.commit !== null;

/**
 * Writes the history and working bundles as needed. `readBytes` is the byte count reported with the progress.
 */
export async function writeBundles(
  session: ExportSession,
  view: SourceView,
  work: WorkGit,
  output: string,
  working: ManifestWorking,
  readBytes: number,
): Promise<void> {
  const history = hasHistory(view);
  const split = working.kind === "clean" ? 1 : history ? HISTORY_SHARE : 0;
  const report = (start: number, span: number) => (fraction: number) =>
    session.report("packing", Math.min(1, start + span * fraction), readBytes, readBytes);
  const {head, refs} = view;
  if (history) {
    const heads = [...refs.carried, ...(head.commit === null ? [] : [{name: "HEAD", oid: head.commit}])];
    const file = join(output, FULL_PROJECT_PART_FILES.history);
    await createBundle(work, file, {heads, prerequisites: []}, report(0, split));
  }
  if (working.kind === "snapshot") {
    const heads = [{name: WORKING_REF, oid: working.commit}];
    const prerequisites = head.commit === null ? [] : [head.commit];
    const file = join(output, FULL_PROJECT_PART_FILES.working);
    await createBundle(work, file, {heads, prerequisites}, report(split, 1 - split));
  }
}
