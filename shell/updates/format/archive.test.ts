/*
 * Tests the writer and the reader against each other, with one set of release files as both the
 * archive's content and the list the reader checks against. Two helpers supply bad archives: one
 * changes header bytes after writing, the other writes an archive from altered files. Python's
 * `zipfile` gives a second opinion on the format where it is installed.
 */
import {execFileSync, spawnSync} from "node:child_process";
import {readFileSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test} from "vitest";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {filesOf} from "../testing/releases.ts";
import {readArchive} from "./archive-reader.ts";
import {type ArchiveEntry, writeArchive} from "./archive-writer.ts";

const FILES = filesOf("1.1.0");
const CONTENT = new Map(FILES.map(({path, data}) => [path, data]));

const read = (archive: Buffer, listed = FILES) =>
  readArchive(archive, {
    archive: {size: archive.length},
    files: listed.map(({path, data}) => ({path, size: data.length, sha256: sha256Hex(data)})),
  });

/** Overwrites bytes at an offset into the end record or into the first central header (assets/logo.png). */
function patched(structure: "end" | "central", offset: number, ...bytes: number[]): Buffer {
  const archive = writeArchive(FILES);
  // The writer adds no archive comment, so the end record is the last 22 bytes; its field at
  // offset 16 holds where the central directory starts.
  const end = archive.length - 22;
  archive.set(bytes, (structure === "end" ? end : archive.readUInt32LE(end + 16)) + offset);
  return archive;
}

/**
 * A path that matches no file would leave the archive unchanged.
 */
const replacing = (path: string, changes: Partial<ArchiveEntry>) =>
  writeArchive(FILES.map(file => (file.path === path ? {...file, ...changes} : file)));

test("archives are deterministic, and store only files that are already compressed", () => {
  const archive = writeArchive(FILES);
  expect(writeArchive(FILES.toReversed())).toEqual(archive);
  expect(read(archive)).toEqual(CONTENT);
  // Stored content appears in the archive byte for byte, so searching for the raw data shows which
  // files were not deflated.
  expect(FILES.filter(({data}) => archive.includes(Buffer.from(data))).map(({path}) => path)).toEqual([
    "assets/logo.png",
  ]);
});

test("Python's zipfile extracts our archive, checking its CRCs", ({skip}) => {
  // The exit code matters too: without the developer tools, macOS has a python3 stub that only fails.
  skip(spawnSync("python3", ["-c", "import zipfile, zlib"]).status !== 0, "python3 is not installed");
  const folder = testFolder();
  writeFileSync(join(folder, "a.zip"), writeArchive(FILES));
  execFileSync("python3", ["-m", "zipfile", "--extract", "a.zip", "."], {cwd: folder});
  for (const {path, data} of FILES) expect(readFileSync(join(folder, path))).toEqual(data);
});

test("the reader trusts the manifest's digests, not the archive's CRCs", () => {
  // The fields shared by both headers start at 6 in a central header and hold the CRC at 10, hence
  // offset 16.
  expect(read(patched("central", 16, 1, 2, 3, 4))).toEqual(CONTENT);
});

// Each row names the reader's expected reason. The reader still gets the list of the original
// `FILES`, so a renamed or altered file no longer matches it. Offset 13 is the second byte of the
// directory size, and -20 puts a ZIP64 locator signature just ahead of the end record.
test.each([
  ["entry count", writeArchive([...FILES, {path: "extra/", data: Buffer.alloc(0)}])],
  ["entry count", writeArchive(FILES.slice(1))],
  ["end record", Buffer.concat([writeArchive(FILES), Buffer.from("a comment")])],
  ["end record", replacing("assets/logo.png", {data: Buffer.from("PK\x05\x06")})],
  ["multi-disk or comment", patched("end", 4, 1)],
  ["zip64", patched("end", -20, 0x50, 0x4b, 6, 7)],
  ["central directory bounds", patched("end", 13, 1)],
  ["central header", patched("central", 0, 0)],
  ["entry flags", patched("central", 8, 0b1000)],
  ["compression method", patched("central", 10, 12)],
  ["entry disk or zip64", patched("central", 34, 1)],
  ["central entry bounds", patched("central", 31, 0xff)],
  ["entry not in manifest", replacing("index.html", {path: "Index.html"})],
  ["entry not in manifest", replacing("index.html", {path: "../index.html"})],
  ["local header", patched("central", 42, 1)],
  ["entry data bounds", patched("central", 22, 1)],
  ["stored size", replacing("assets/logo.png", {data: Buffer.from("short")})],
  ["inflate", replacing("index.html", {data: Buffer.alloc(2 ** 22)})],
  ["content digest", replacing("assets/logo.png", {data: Buffer.from("a picture of 6.6.6")})],
])("the reader rejects an archive for its %s", (reason, archive) => {
  expect(() => read(archive)).toThrow(`Invalid renderer archive: ${reason}`);
});

test("the writer rejects duplicate and non-ASCII names", () => {
  expect(() => writeArchive([...FILES, ...FILES])).toThrow("duplicate entry");
  expect(() => replacing("index.html", {path: "é.html"})).toThrow("entry name");
});
