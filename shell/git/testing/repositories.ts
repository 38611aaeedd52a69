import {execFileSync} from "node:child_process";
import {chmodSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync} from "node:fs";
import {devNull, tmpdir} from "node:os";
import {dirname, join} from "node:path";

/** File contents, an executable, a symlink, or null to remove the path. */
export type TestFile = string | Uint8Array | {readonly executable: string} | {readonly link: string} | null;
export type TestFiles = Readonly<Record<string, TestFile>>;

export interface TestRepository {
  readonly path: string;
  /** Runs Git in the repository and returns its output without the trailing newline. */
  git(...args: string[]): string;
  /** Like `git`, with standard input. */
  feed(input: string | Uint8Array, ...args: string[]): string;
  write(files: TestFiles): void;
  /** Writes the files, stages everything and commits; returns the commit id. */
  commit(message: string, files?: TestFiles): string;
}

/**
 * A temporary folder for building repositories with real Git, with a fixed author and date and its own HOME.
 */
export interface GitWorkshop {
  readonly folder: string;
  readonly home: string;
  /** Creates a repository on branch "main", with a first commit if `files` is given. */
  repository(name: string, files?: TestFiles, ...initArgs: string[]): TestRepository;
  /** Wraps an existing repository: a clone, a linked worktree or a submodule's checkout. */
  at(path: string): TestRepository;
  remove(): void;
}

export function createGitWorkshop(): GitWorkshop {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "lumora-git-test-")));
  const home = join(folder, "home");
  mkdirSync(home);
  const env = {
    PATH: process.env.PATH,
    HOME: home,
    LC_ALL: "C",
    GIT_CONFIG_NOSYSTEM: "1",
    GIT_CONFIG_GLOBAL: devNull,
    GIT_AUTHOR_NAME: "Ada",
    GIT_AUTHOR_EMAIL: "ada@lumora.invalid",
    GIT_AUTHOR_DATE: "1700000000 +0100",
    GIT_COMMITTER_NAME: "Ada",
    GIT_COMMITTER_EMAIL: "ada@lumora.invalid",
    GIT_COMMITTER_DATE: "1700000000 +0100",
  };

  const at = (path: string): TestRepository => {
    const run = (input: string | Uint8Array | undefined, args: string[]) =>
      execFileSync("git", args, {
        cwd: path,
        env,
        input,
        encoding: "utf8",
        stdio: ["pipe", "pipe", "pipe"],
        maxBuffer: 2 ** 28,
      }).replace(/\n$/, "");
    const repository: TestRepository = {
      path,
      git: (...args) => run(undefined, args),
      feed: (input, ...args) => run(input, args),
      write: files => writeTestFiles(path, files),
      commit(message, files = {}) {
        writeTestFiles(path, files);
        run(undefined, ["add", "--all", "--force"]);
        run(undefined, ["commit", "--quiet", "--allow-empty", "--message", message]);
        return run(undefined, ["rev-parse", "HEAD"]);
      },
    };
    return repository;
  };

  return {
    folder,
    home,
    at,
    repository(name, files, ...initArgs) {
      const path = join(folder, name);
      mkdirSync(path, {recursive: true});
      const repository = at(path);
      repository.git("init", "--quiet", "--initial-branch=main", "--object-format=sha1", ...initArgs);
      if (files !== undefined) repository.commit("First", files);
      return repository;
    },
    remove: () => rmSync(folder, {recursive: true, force: true}),
  };
}

export function writeTestFiles(folder: string, files: TestFiles): void {
  for (const [name, content] of Object.entries(files)) {
    const path = join(folder, name);
    if (content === null || (typeof content === "object" && "link" in content))
      rmSync(path, {recursive: true, force: true});
    if (content === null) continue;
    mkdirSync(dirname(path), {recursive: true});
    if (typeof content === "string" || content instanceof Uint8Array) writeFileSync(path, content);
    else if ("link" in content) symlinkSync(content.link, path);
    else {
      writeFileSync(path, content.executable);
      chmodSync(path, 0o755);
    }
  }
}
