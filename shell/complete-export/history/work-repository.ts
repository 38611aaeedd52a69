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
import {assertTree, treeListing, treeLists, type WorkGit, writeBlobs} from "./object-writes.ts";

/**
 * The private repository in which an attempt builds what the source lacks. Every object is written before the
 * source's object store is attached: asked to write an object that an attached store already holds, Git renews
 * the time of the file that holds it, and the source must stay untouched.
 */

const WORKING_MESSAGE = `Lumora import: uncommitted work

Files that were changed, added or not yet committed in the original folder
when it was copied to Lumora. Credential files were left out.
`;

/** How much of the packing stage goes to the history when a working bundle follows. */
const HISTORY_SHARE = 0.9;

export interface WorkRepository {
  readonly git: WorkGit;
  /** The attempt's private folder, in which the repository lies. */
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
  // Large files are streamed; Git would else hold several of them at once to look for likenesses.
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
 * Answers the commit that holds the copied files: HEAD's own when its tree lists exactly them, else a new one on top
 * of it. Afterwards the source's objects are attached and nothing more may be written.
 */
export async function buildWorkingCommit(
  session: ExportSession,
  source: ExportSource,
  {head, git}: SourceView,
  {git: work, control}: WorkRepository,
  files: readonly ManifestFile[],
  missing: readonly ReadDiskRecord[],
): Promise<ManifestWorking> {
  await writeBlobs(work, control, source.toplevel, missing);
  const listing = treeListing(files);
  const parent = head.commit;
  if (source.kind === "git" && git !== undefined && parent !== null) {
    const tree = objectId(await git(["rev-parse", "-q", "--verify", `${parent}^{tree}`]));
    if (await treeLists(git, tree, listing)) {
      await attachObjects(control, source.objects);
      return {kind: "clean", commit: parent, tree};
    }
  }
  await work(["update-index", "-z", "--index-info"], {input: listing, streamed: true});
  // The blobs that the source holds are out of reach until its objects are attached.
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

/** The same files on the same commit in the same second make the same commit. */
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
 * Counts the commits that the copy carries. On the way every carried ref proves that its object is there, and
 * every branch that it holds a commit.
 */
export async function countCommits(
  work: WorkGit,
  {refs: {carried}, head}: Pick<SourceView, "refs" | "head">,
): Promise<number> {
  const failure = "REPOSITORY_DAMAGED";
  // "^{}" reaches the final object of a tag of a tag on every version of Git.
  const answers = await findObjects(
    work,
    carried.map(({oid}) => `${oid}^{}`),
  );
  const peeled = carried.map(({name, oid}, index): PeeledRef => {
    const [found = "", peeledType = ""] = answers[index]?.split(" ") ?? [];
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

/** Whether there is any history to carry. */
export const hasHistory = ({refs, head}: Pick<SourceView, "refs" | "head">) =>
  refs.carried.length > 0 || head.commit !== null;

/** Writes the bundles that the copy needs; `readBytes` stands for the size of the work in reports of progress. */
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
