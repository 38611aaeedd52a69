import {open} from "node:fs/promises";
import {join} from "node:path";
import {FULL_PROJECT_PART_FILES, type FullProjectPartName} from "#shared/complete-copy/copy-names.ts";
import type {FullProjectExportPart} from "../export-records.ts";
import {digestFile} from "../files/file-digests.ts";
import type {WorkGit} from "./object-writes.ts";

const DAMAGE =
  /(?:bad|invalid|not a valid) (?:\w+ )?object|missing|corrupt|unable to (?:read|parse)|could not read/i;
const WRITING = /Writing objects:\s+\d+% \((\d+)\/(\d+)\)/;

/** The bundle's refs, and the commits that its receiver must already have. */
export interface BundleHeader {
  readonly heads: readonly {readonly name: string; readonly oid: string}[];
  readonly prerequisites: readonly string[];
}

/**
 * Writes the bundle header itself and lets `pack-objects` append the pack. `git bundle create` resolves refs
 * by name and silently omits ambiguous ones, such as a tag called HEAD.
 */
export async function createBundle(
  work: WorkGit,
  path: string,
  {heads, prerequisites}: BundleHeader,
  onFraction: (fraction: number) => void,
): Promise<void> {
  await using file = await open(path, "ax", 0o600);
  const lines = [
    "# v2 git bundle",
    ...prerequisites.map(oid => `-${oid}`),
    ...heads.map(({name, oid}) => `${oid} ${name}`),
  ];
  await file.writeFile(`${lines.join("\n")}\n\n`);
  const wanted = [...new Set(heads.map(({oid}) => oid)), ...prerequisites.map(oid => `^${oid}`)];
  // Progress output keeps the idle timeout from firing on a large bundle. Bitmaps are off because a corrupt
  // one would make Git omit objects.
  const options = ["--revs", "--thin", "--delta-base-offset", "--all-progress", "--no-use-bitmap-index"];
  await work(["pack-objects", "--stdout", ...options], {
    input: `${wanted.join("\n")}\n`,
    outputFile: file.fd,
    streamed: true,
    onStderr: progressLines(onFraction),
    failure: stderr => (DAMAGE.test(stderr) ? "REPOSITORY_DAMAGED" : "INTERNAL"),
  });
}

/** Parses Git's progress output, which arrives in chunks and ends its lines with carriage returns. */
function progressLines(onFraction: (fraction: number) => void): (text: string) => void {
  let unfinished = "";
  return text => {
    const lines = (unfinished + text).split(/[\r\n]/);
    unfinished = lines.pop() ?? "";
    for (const line of lines) {
      const [, done, total] = WRITING.exec(line) ?? [];
      if (done !== undefined) onFraction(Number(done) / Math.max(1, Number(total)));
    }
  };
}

export async function describePart(
  signal: AbortSignal,
  output: string,
  name: FullProjectPartName,
): Promise<FullProjectExportPart> {
  const path = join(output, FULL_PROJECT_PART_FILES[name]);
  await using file = await open(path);
  const {size, mtimeMs} = await file.stat();
  const sha256 = await digestFile(signal, file, "sha256", size);
  return {name, file: path, bytes: size, sha256: sha256.toString("hex"), mtimeMs};
}
