import {execFileSync} from "node:child_process";
import {createHash} from "node:crypto";
import {lstatSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync, statSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {expect} from "vitest";
import {commitCountInputs, WORKING_REF} from "../../shared/complete-copy/copy-names.ts";
import {
  canonicalManifestJSON,
  summaryFromManifest,
  validateFullProjectManifest,
} from "../../shared/complete-copy/project-manifest.ts";
import {createGitWorkshop, type GitWorkshop} from "../git/test-repositories.ts";
import {createFullProjectExport, type FullExportOptions} from "./complete-export.ts";
import type {FullProjectExport} from "./export-records.ts";

const sha256 = (bytes: Uint8Array | string) => createHash("sha256").update(bytes).digest("hex");

export interface CopyLab extends GitWorkshop {
  /** Copies a folder, takes the copy as its receiver does, and answers it with the contents of its files. */
  copyOf(
    path: string,
    options?: Partial<FullExportOptions>,
  ): Promise<FullProjectExport & {readonly files: Readonly<Record<string, string>>}>;
  /** A folder for a copy that does not exist yet. */
  output(): string;
}

/** A place to build repositories and copy them, in which this process finds no Git settings of its user. */
export function createCopyLab(): CopyLab {
  const workshop = createGitWorkshop();
  const {HOME, XDG_CONFIG_HOME} = process.env;
  process.env.HOME = workshop.home;
  delete process.env.XDG_CONFIG_HOME;
  let copies = 0;
  const output = () => join(workshop.folder, `copy-${++copies}`);
  return {
    ...workshop,
    output,
    async copyOf(path, options) {
      const outputDirectory = output();
      const copy = await createFullProjectExport(path, {outputDirectory, ...options});
      const files = verifyCopy(copy, outputDirectory);
      rmSync(outputDirectory, {recursive: true});
      return {...copy, files: Object.fromEntries([...files].map(([name, text]) => [name, text.toString()]))};
    },
    remove() {
      Object.assign(process.env, {HOME}, XDG_CONFIG_HOME === undefined ? {} : {XDG_CONFIG_HOME});
      workshop.remove();
    },
  };
}

/**
 * Takes a copy as its receiver does: only the parts, with real Git, into an empty repository. Everything that the
 * manifest states must follow from them. Answers the files' contents by path.
 */
export function verifyCopy(copy: FullProjectExport, folder: string): Map<string, Buffer> {
  const {manifest, parts} = copy;
  const {head, refs, working} = manifest;
  const wanted = [
    "manifest",
    ...(working.kind === "snapshot" ? ["working"] : []),
    ...(refs.length > 0 || head.commit !== null ? ["history"] : []),
  ];
  expect(parts.map(part => part.name)).toEqual(wanted);
  expect(readdirSync(folder).sort()).toEqual(parts.map(part => part.file.slice(folder.length + 1)).sort());
  for (const part of parts) {
    const bytes = readFileSync(part.file);
    const {mode, mtimeMs} = statSync(part.file);
    expect(part).toMatchObject({bytes: bytes.length, sha256: sha256(bytes), mtimeMs});
    expect(mode & 0o777).toBe(0o600);
  }
  const text = readFileSync(join(folder, "manifest.json"), "utf8");
  expect(canonicalManifestJSON(validateFullProjectManifest(JSON.parse(text)))).toBe(text);
  expect(sha256(text)).toBe(copy.manifestSha256);
  expect(copy.summary).toEqual(summaryFromManifest(manifest));

  const repository = mkdtempSync(join(tmpdir(), "lumora-received-"));
  try {
    const env = {PATH: process.env.PATH, HOME: repository, GIT_CONFIG_NOSYSTEM: "1", LC_ALL: "C"};
    const git = (args: string[], input?: string) =>
      execFileSync("git", ["-C", repository, ...args], {
        env,
        input,
        maxBuffer: 2 ** 30,
        stdio: ["pipe", "pipe", "pipe"],
      });
    const lines = (args: string[], input?: string) => git(args, input).toString().split("\n").filter(Boolean);
    git(["init", "--quiet", "--bare", "--template="]);
    const history = join(folder, "history.bundle");
    const snapshot = join(folder, "working.bundle");
    const fetch = ["fetch", "--quiet", "--no-tags", "--no-write-fetch-head"];
    if (wanted.includes("history")) {
      git(["bundle", "verify", history]);
      const heads = refs.map(ref => `${ref.oid} ${ref.name}`);
      if (head.commit !== null) heads.push(`${head.commit} HEAD`);
      expect(lines(["bundle", "list-heads", history])).toEqual(heads);
      if (refs.length > 0) git([...fetch, history, "+refs/*:refs/*"]);
      if (head.commit !== null) git([...fetch, history, `${head.commit}:refs/received/HEAD`]);
    }
    if (wanted.includes("working")) {
      git(["bundle", "verify", snapshot]);
      expect(lines(["bundle", "list-heads", snapshot])).toEqual([`${working.commit} ${WORKING_REF}`]);
      git([...fetch, snapshot, "+refs/*:refs/*"]);
      const [parents = ""] = lines(["log", "-1", "--format=%P|%an", working.commit]);
      expect(parents).toBe(`${head.commit ?? ""}|Lumora Import`);
    }
    git(["fsck", "--full", "--no-dangling"]);
    const received = lines(["for-each-ref", "--format=%(objectname) %(refname)"]).filter(
      line => !/ refs\/(received|lumora)\//.test(line),
    );
    expect(received).toEqual(refs.map(ref => `${ref.oid} ${ref.name}`));

    const tree = git(["ls-tree", "-r", "-z", "--full-tree", `${working.commit}^{tree}`]).toString();
    const entries = tree.split("\0").filter(Boolean);
    expect(entries).toEqual(manifest.files.map(({mode, oid, path}) => `${mode} blob ${oid}\t${path}`));
    const contents = new Map<string, Buffer>();
    const batch = git(["cat-file", "--batch"], manifest.files.map(({oid}) => `${oid}\n`).join(""));
    let position = 0;
    for (const file of manifest.files) {
      const start = batch.indexOf(10, position) + 1;
      const content = batch.subarray(start, start + file.bytes);
      position = start + file.bytes + 1;
      expect({path: file.path, sha256: sha256(content)}).toEqual({path: file.path, sha256: file.sha256});
      contents.set(file.path, content);
    }
    expect(position).toBe(batch.length);

    const peel = ["cat-file", "--batch-check=%(objectname) %(objecttype)"];
    const peeled = lines(peel, refs.map(({oid}) => `${oid}^{}\n`).join(""));
    const inputs = commitCountInputs(
      refs.map(({oid}, index) => {
        const [target = "", peeledType = ""] = peeled[index]?.split(" ") ?? [];
        return {oid, peeled: target, peeledType};
      }),
      head.commit,
    );
    const commits =
      inputs.length === 0 ? ["0"] : lines(["rev-list", "--count", "--stdin"], inputs.join("\n"));
    expect(commits).toEqual([String(manifest.commitCount)]);
    for (const {path, inHistory} of manifest.withheld) {
      const [answer = ""] = lines(["cat-file", "--batch-check"], `${head.commit}:${path}\n`);
      expect({path, inHistory}).toEqual({path, inHistory: !answer.endsWith(" missing")});
    }
    return contents;
  } finally {
    rmSync(repository, {recursive: true, force: true});
  }
}

/** Everything about a folder that a careful user could notice: names, contents, rights and times, Git's files too. */
export function folderState(folder: string): string[] {
  return readdirSync(folder, {recursive: true, encoding: "utf8"})
    .sort()
    .map(name => {
      const path = join(folder, name);
      const status = lstatSync(path, {bigint: true});
      const content = status.isFile()
        ? sha256(readFileSync(path))
        : status.isSymbolicLink()
          ? readlinkSync(path)
          : "";
      return [name, status.ino, status.mode, status.size, status.mtimeNs, status.ctimeNs, content].join(" ");
    });
}
