import {mkdir, readdir, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {compareUtf8} from "#shared/bytes/strict-text.ts";
import {check, decodeUtf8, refuse} from "../export-errors.ts";
import {gitEnvironment, runGit} from "../export-git.ts";
import type {ExportSession, FolderSource, GitAnswer, GitRunOptions, SourceLook} from "../export-records.ts";

/** What a copy of a plain folder always leaves out, and states that it left out. */
export const DEFAULT_FOLDER_EXCLUDES: readonly string[] = Object.freeze([
  "node_modules/",
  "bower_components/",
  ".venv/",
  "venv/",
  "__pycache__/",
  ".next/",
  ".nuxt/",
  ".cache/",
  ".turbo/",
  ".parcel-cache/",
  ".DS_Store",
]);

const EXCLUDE_LINES = DEFAULT_FOLDER_EXCLUDES.map(entry => `${entry}\n`).join("");
/** A private repository without defaults, whose working tree is the folder. */
const SCAN = "scan";
/** A second one, in which the defaults are ignore rules. */
const SCAN_DEFAULTS = "scan-defaults";
const DEFAULTS_FILE = "default-excludes";

/** Prepares the attempt's private folder for looking at a plain folder through Git's ignore rules. */
export async function prepareFolderScan(
  session: ExportSession,
  control: string,
  template: string,
): Promise<void> {
  await createScan(session, control, template, SCAN);
  await writeFile(join(control, DEFAULTS_FILE), EXCLUDE_LINES, {flag: "wx", mode: 0o600});
}

async function createScan(
  {signal}: ExportSession,
  control: string,
  template: string,
  name: string,
): Promise<void> {
  const command = ["init", "--quiet", `--template=${template}`, "--object-format=sha1", join(control, name)];
  await runGit(signal, command, {cwd: control, env: gitEnvironment(control), failure: "INTERNAL"});
}

function scan(
  {signal, excludesFile}: ExportSession,
  source: FolderSource,
  control: string,
  repository: string,
  command: readonly string[],
  options: Omit<GitRunOptions, "cwd" | "env"> = {},
  extraEnv: Readonly<Record<string, string>> = {},
): Promise<GitAnswer> {
  const place = [`--git-dir=${join(control, repository, ".git")}`, `--work-tree=${source.checkout}`];
  return runGit(signal, ["-c", `core.excludesFile=${excludesFile}`, ...place, ...command], {
    streamed: true,
    failure: "REPOSITORY_DAMAGED",
    ...options,
    cwd: control,
    env: gitEnvironment(control, {GIT_INDEX_FILE: join(control, "no-index"), ...extraEnv}),
  });
}

/** Looks at a plain folder as a source without history. */
export async function listFolder(
  session: ExportSession,
  source: FolderSource,
  control: string,
): Promise<SourceLook> {
  const defaults = `--exclude-from=${join(control, DEFAULTS_FILE)}`;
  const command = ["ls-files", "-z", "--others", "--exclude-standard", defaults, "--full-name"];
  const {stdout} = await scan(session, source, control, SCAN, command);
  return {
    fingerprint: sha256Hex(stdout),
    refs: {carried: [], notCarried: []},
    head: {kind: "unborn", ref: "refs/heads/main", commit: null},
    worktreeHeads: [],
    staged: Buffer.alloc(0),
    others: stdout,
  };
}

/**
 * The folders that stay behind only because of the defaults and that hold something, each ending in "/". Those
 * that the folder's own rules leave out anyway are what the user expects and are not listed.
 */
export async function listFoldersNotCopied(
  session: ExportSession,
  source: FolderSource,
  control: string,
  template: string,
): Promise<string[]> {
  await createScan(session, control, template, SCAN_DEFAULTS);
  const info = join(control, SCAN_DEFAULTS, ".git", "info");
  await mkdir(info, {mode: 0o700});
  await writeFile(join(info, "exclude"), EXCLUDE_LINES, {flag: "wx", mode: 0o600});
  const command = ["status", "--porcelain", "-z", "--ignored=matching", "--untracked-files=all"];
  const {stdout} = await scan(session, source, control, SCAN_DEFAULTS, command);

  const kept: string[] = [];
  for (const folder of await ignoredByDefaultsAlone(session, source, control, defaultFolders(stdout)))
    if (await holdsContent(join(source.checkout, folder), session.signal)) kept.push(`${folder}/`);
  return kept.sort(compareUtf8);
}

/** The ignored folders of Git's status whose names are among the defaults, without their final "/". */
function defaultFolders(status: Buffer): string[] {
  const names = new Set(DEFAULT_FOLDER_EXCLUDES.filter(entry => entry.endsWith("/")));
  const folders: string[] = [];
  let start = 0;
  for (let end = status.indexOf(0); end >= 0; end = status.indexOf(0, start)) {
    const entry = status.subarray(start, end);
    start = end + 1;
    // Read byte for byte first: an odd name among the other entries must not fail the copy.
    const path = entry.toString("latin1", 3);
    const name = path.slice(path.lastIndexOf("/", path.length - 2) + 1);
    if (entry.toString("latin1", 0, 3) === "!! " && names.has(name))
      folders.push(decodeUtf8(entry.subarray(3, -1)));
  }
  return folders;
}

async function ignoredByDefaultsAlone(
  session: ExportSession,
  source: FolderSource,
  control: string,
  folders: readonly string[],
): Promise<string[]> {
  if (folders.length === 0) return [];
  // ":/:" starts at the top and keeps every character of the name literal. Without its final "/", a folder is
  // matched by rules for the folder itself, not by rules for what it holds.
  const asked = folders.map(folder => `:/:${folder}`);
  const {stdout} = await scan(
    session,
    source,
    control,
    SCAN,
    ["check-ignore", "-z", "--stdin", "--no-index", "-v", "-n"],
    {input: asked.map(path => `${path}\0`).join(""), ok: [0, 1]},
    {GIT_LITERAL_PATHSPECS: "0"},
  );
  const fields = decodeUtf8(stdout).split("\0");
  if (fields.pop() !== "" || fields.length !== asked.length * 4) refuse("INTERNAL");
  return folders.filter((_, index) => {
    const [rules, , pattern = "", path] = fields.slice(index * 4, index * 4 + 4);
    if (path !== asked[index]) refuse("INTERNAL");
    return rules === "" || pattern.startsWith("!");
  });
}

/** Whether a folder holds anything that a user could miss: any entry but the system's own ".DS_Store". */
async function holdsContent(folder: string, signal: AbortSignal): Promise<boolean> {
  check(signal);
  // What cannot be read cannot be called empty.
  const names = await readdir(folder).catch(() => [""]);
  return names.some(name => name !== ".DS_Store");
}
