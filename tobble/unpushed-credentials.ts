import {credentialRuleByName, isPrivateKeyHead} from "#shared/complete-copy/credential-rules.ts";
import {credentialContent} from "#shell/complete-export/files/content-checks.ts";
import {Failure} from "./failure.ts";
import {type Git, RAW_CHANGE} from "./git.ts";

const DELETED = /^0+$/;
/** Larger files are not searched for credentials. */
const MAX_CHECKED_BYTES = 65_536;
/** How many files are in memory at once. */
const BATCH_FILES = 256;

interface ChangedFile {
  readonly path: string;
  readonly blob: string;
}

/** Lists the credential files that any commit up to `commit` adds or changes, unless the origin already has that commit. */
export async function unpushedCredentials(
  git: Git,
  commit: string,
  originCommits: Iterable<string>,
): Promise<string[]> {
  const format = ["--root", "-c", "--raw", "--no-renames", "--no-relative", "--no-abbrev", "-z", "--format="];
  const log = await git.output(
    [
      "log",
      ...format,
      "--ignore-submodules",
      "--ignore-missing",
      "--stdin",
      commit,
      "--not",
      "--remotes=origin",
      "--",
    ],
    {input: Array.from(originCommits, origin => `^${origin}\n`).join("")},
  );
  const found = new Set<string>();
  const undecided = new Map<string, ChangedFile>();
  for (const [, blob = "", path = ""] of log.matchAll(RAW_CHANGE)) {
    if (DELETED.test(blob)) continue;
    const rule = credentialRuleByName(path);
    if (rule && rule !== "probe-ssh-key") found.add(path);
    else undecided.set(`${blob} ${path}`, {path, blob});
  }
  for await (const {path, content} of readSmallFiles(git, [...undecided.values()]))
    if (isPrivateKeyHead(content) || credentialContent(path, content.length, content)) found.add(path);
  return [...found].sort();
}

/** Reads the files that are small enough to check completely. */
async function* readSmallFiles(git: Git, files: readonly ChangedFile[]) {
  const input = (batch: readonly ChangedFile[]) => batch.map(({blob}) => `${blob}\n`).join("");
  const sizes = await git.output(["cat-file", "--batch-check=%(objectsize)"], {input: input(files)});
  const small = sizes.split("\n").flatMap((size, index) => {
    const file = files[index];
    return file && Number(size) <= MAX_CHECKED_BYTES ? {...file, size: Number(size)} : [];
  });
  while (small.length > 0) {
    const batch = small.splice(0, BATCH_FILES);
    const {code, stdout} = await git.run(["cat-file", "--batch"], {input: input(batch)});
    if (code !== 0) throw new Failure("error", "git cat-file failed.");
    let position = 0;
    for (const {path, size} of batch) {
      // Each content follows a header line and ends with a line feed.
      const start = stdout.indexOf("\n", position) + 1;
      position = start + size + 1;
      yield {path, content: stdout.subarray(start, start + size)};
    }
  }
}
