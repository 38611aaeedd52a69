import {createHash} from "node:crypto";
import {readFileSync, utimesSync} from "node:fs";
import {join} from "node:path";
import {afterAll, expect, test} from "vitest";
import type {GitObjectFormat} from "#shared/bytes/digests.ts";
import {sharedIndexHash} from "./shared-index-hash.ts";
import {createGitWorkshop, type TestRepository} from "./testing/repositories.ts";

const workshop = createGitWorkshop();
afterAll(() => workshop.remove());

/** Names of every length, to cover each padding, and one that contains the extension's signature. */
const files = Object.fromEntries(
  ["link", ..."abcdefghij"].map((name, index) => [name.repeat(index + 1), name]),
);
const index = ({path}: TestRepository) => readFileSync(join(path, ".git/index"));

test("detects a split index in real indexes of every version", () => {
  const repository = workshop.repository("versions", files);
  for (const version of ["2", "3", "4"]) {
    repository.git("update-index", "--index-version", version);
    if (version !== "2") repository.git("update-index", "--skip-worktree", "aa");
    expect(sharedIndexHash(index(repository), "sha1"), version).toBe(null);
  }
  const wide = workshop.repository("wide", files, "--object-format=sha256");
  expect(sharedIndexHash(index(wide), "sha256")).toBe(null);
  expect(() => sharedIndexHash(index(wide), "sha1")).toThrow("could not be reviewed safely");
  expect(sharedIndexHash(undefined, "sha1")).toBe(null);

  const split = workshop.repository("split", files);
  for (const name of Object.keys(files)) utimesSync(join(split.path, name), 1e9, 1e9);
  split.git("update-index", "--split-index");
  const hash = sharedIndexHash(index(split), "sha1");
  expect(hash).toMatch(/^[0-9a-f]{40}$/);
  readFileSync(join(split.path, `.git/sharedindex.${hash}`));
});

test("rejects malformed indexes", () => {
  const validIndex = index(workshop.repository("valid-index", files));
  const body = validIndex.subarray(0, -20);
  const sealed = (bytes: Uint8Array, format: GitObjectFormat = "sha1") =>
    Buffer.concat([bytes, createHash(format).update(bytes).digest()]);
  const changed = (edit: (bytes: Buffer) => void) => {
    const bytes = Buffer.from(body);
    edit(bytes);
    return sealed(bytes);
  };
  const extension = (size: number, data: Buffer) =>
    Buffer.concat([Buffer.from("link"), Buffer.from([0, 0, 0, size]), data]);
  const link = extension(20, Buffer.alloc(20, 7));

  expect(sharedIndexHash(sealed(Buffer.concat([body, link])), "sha1")).toBe("07".repeat(20));
  const broken: Record<string, Buffer> = {
    empty: Buffer.alloc(0),
    "without its checksum": Buffer.concat([body, Buffer.alloc(20)]),
    "with a wrong signature": changed(bytes => bytes.write("DIRX")),
    "with an unsupported version": changed(bytes => bytes.writeUInt32BE(5, 4)),
    "with too many entries": changed(bytes => bytes.writeUInt32BE(500_001, 8)),
    "with more entries than it holds": changed(bytes => bytes.writeUInt32BE(40, 8)),
    "with extended flags in version 2": changed(bytes => bytes.writeUInt16BE(0x4000, 12 + 60)),
    "with two links": sealed(Buffer.concat([body, link, link])),
    "with a short link": sealed(Buffer.concat([body, extension(19, Buffer.alloc(19))])),
    "with an extension beyond its end": sealed(Buffer.concat([body, extension(21, Buffer.alloc(20))])),
    "with stray bytes": sealed(Buffer.concat([body, Buffer.alloc(3)])),
  };
  for (const [name, bytes] of Object.entries(broken))
    expect(() => sharedIndexHash(bytes, "sha1"), name).toThrow("could not be reviewed safely");
});
