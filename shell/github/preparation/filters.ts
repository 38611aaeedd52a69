import {runProcess} from "#shared/processes/run-process.ts";
import {gitFlags, userEnvironment} from "#shell/git/sealed-git.ts";
import {PreparationError} from "./errors.ts";
import {MAX_OUTPUT_BYTES} from "./git-runner.ts";

const TIMEOUT_MS = 30_000;

/** An entry of `git check-attr -z filter` that names a driver. The export handles Git LFS itself. */
const FILTERED = /\0filter\0(?!(?:unspecified|unset|set|lfs)\0)([^\0]+)\0/g;
const FILTER_COMMANDS = "^filter\\..*\\.(clean|process)$";

export interface PlainFolder {
  readonly folder: string;
  /** An empty or unrelated repository, through which Git applies its rules to the folder. */
  readonly gitDir: string;
  readonly paths: readonly string[];
  readonly signal: AbortSignal;
}

/**
 * Whether the user's Git would filter any of a plain folder's files, for example to encrypt them. An export of the
 * folder contains them as they are on disk.
 */
export async function hasFilteredFiles({folder, gitDir, paths, signal}: PlainFolder): Promise<boolean> {
  async function query(command: readonly string[], input = ""): Promise<string> {
    const place = [`--git-dir=${gitDir}`, `--work-tree=${folder}`];
    const {code, stdout, failure} = await runProcess("git", [...gitFlags, ...place, ...command], {
      cwd: folder,
      env: userEnvironment(),
      signal,
      input,
      timeoutMs: TIMEOUT_MS,
      stdout: {maxBytes: MAX_OUTPUT_BYTES},
    });
    signal.throwIfAborted();
    // `git config` exits with 1 if it finds nothing.
    if (failure || code === null || code > 1) throw new PreparationError("gitFailed", {cause: failure});
    return stdout.toString();
  }

  const attributes = await query(
    ["check-attr", "-z", "--stdin", "filter"],
    paths.map(path => `${path}\0`).join(""),
  );
  const drivers = new Set(Array.from(attributes.matchAll(FILTERED), ([, driver]) => driver));
  if (drivers.size === 0) return false;
  const commands = (await query(["config", "--name-only", "--get-regexp", FILTER_COMMANDS])).split("\n");
  return commands.some(key => drivers.has(key.slice("filter.".length, key.lastIndexOf("."))));
}
