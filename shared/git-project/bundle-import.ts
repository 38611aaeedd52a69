/*
 * Turns a bundle into file contents held in memory, each checked by hash. The bundle is inspected
 * first, and the resulting file list steers the rest: its ids are fed to cat-file, its sizes bound
 * the output and its order tells the splitter what to expect next. Git unpacks the objects in a
 * temporary repository, the splitter cuts its output stream into one buffer per file, and the
 * contents are then hashed again. A caller that needs the repository itself works inside the
 * consume callback, because the repository is gone afterwards.
 */
import {createHash} from "node:crypto";
import type {GitProjectFile} from "../bridge/local-projects.ts";
import {gitObjectHasher} from "../bytes/digests.ts";
import {createTimeSlicer, digestTimeSliced} from "../time-slicing.ts";
import {type InspectedFile, inspectBundle} from "./bundle-inspector.ts";
import {type IsolatedGit, isolated, QUIET_OUTPUT_BYTES} from "./isolated-git.ts";
import {fail, type GitProjectOptions, type GitProjectSettings, settings} from "./transfer-settings.ts";

export interface ImportedFile extends GitProjectFile {
  readonly bytes: Buffer;
}

export interface GitProjectImport {
  readonly commit: string;
  readonly tree: string;
  /** SHA-256 of the bundle. */
  readonly digest: string;
  readonly totalBytes: number;
  /** Sorted bytewise by path. */
  readonly files: readonly ImportedFile[];
}

export interface ImportedRepository extends Pick<IsolatedGit, "repo" | "git"> {
  readonly result: GitProjectImport;
  readonly config: GitProjectSettings;
}

/** The maximum overhead that `cat-file` adds per file. */
const FRAMING_BYTES = 80;
/**
 * Bounds the header text kept between pieces, so output without a newline cannot pile up. A real
 * header is far shorter: 40 digits, the word blob between two spaces and the size, which makes 47
 * characters for a 4-byte file.
 */
const HEADER_BYTES = 128;
const LINE_END = 0x0a;

/** Reads a snapshot's files, verifying each against the bundle. */
export function importGitProjectBundle(
  bundle: Uint8Array,
  options?: GitProjectOptions,
): Promise<GitProjectImport> {
  // The result outlives the repository because the file contents are buffers in memory.
  return withImportedBundle(bundle, options, async ({result}) => result);
}

/** Imports a snapshot into a temporary repository, which is deleted when `consume` settles. */
export async function withImportedBundle<Result>(
  bundle: Uint8Array,
  options: GitProjectOptions | undefined,
  consume: (imported: ImportedRepository) => Promise<Result>,
): Promise<Result> {
  const config = settings(options);
  const {pack, files: inspected, ...identity} = await inspectBundle(bundle, config);
  return await isolated(config, async ({repo, git}) => {
    const bound = `--max-input-size=${config.limits.bundleBytes}`;
    await git(["index-pack", "--stdin", "--strict", bound], {input: [pack], maxOutput: QUIET_OUTPUT_BYTES});
    const blobs = blobSplitter(inspected);
    // Without files there is nothing to ask for, and the splitter's empty result is already
    // complete. Otherwise a blob used under two paths is requested and printed twice, which agrees
    // with totalBytes counting it twice.
    if (inspected.length > 0)
      await git(["cat-file", "--batch"], {
        input: inspected.map(({oid}) => `${oid}\n`),
        maxOutput: identity.totalBytes + FRAMING_BYTES * inspected.length,
        output: blobs.read,
      });
    const files = await verifyFiles(inspected, blobs.contents());
    const digest = await digestTimeSliced(createHash("sha256"), bundle, createTimeSlicer());
    return await consume({result: {...identity, digest, files}, repo, git, config});
  });
}

interface BlobSplitter {
  read(piece: Buffer): void;
  /** The contents of all files. Call after Git has exited. */
  contents(): readonly Buffer[];
}

/** A streaming parser for `cat-file --batch` output for these files. */
export function blobSplitter(files: readonly InspectedFile[]): BlobSplitter {
  // Its length is also the index of the next expected file, so the output must come in the order
  // of the requests.
  const contents: Buffer[] = [];
  let header = "";
  /** The blob being read: set by its header, cleared by its trailing newline. */
  let open: {readonly bytes: Buffer; filled: number} | undefined;

  const openNext = (line: string) => {
    const file = files[contents.length];
    if (line.length > HEADER_BYTES || file === undefined)
      fail("invalid-object", "Unexpected Git blob output.");
    // An exact match also catches a reply that the object is missing, and it limits the allocation
    // below to the inspected size.
    if (line !== `${file.oid} blob ${file.size}`) fail("invalid-object", "Git blob metadata changed.");
    return {bytes: Buffer.allocUnsafe(file.size), filled: 0};
  };

  return {
    read(piece) {
      for (let position = 0; position < piece.length; )
        if (open === undefined) {
          const lineEnd = piece.indexOf(LINE_END, position);
          header += piece.toString("latin1", position, lineEnd < 0 ? piece.length : lineEnd);
          if (lineEnd < 0) {
            if (header.length > HEADER_BYTES) fail("invalid-object", "Invalid Git blob header.");
            // The partial header stays in the variable and the next piece continues it.
            return;
          }
          open = openNext(header);
          header = "";
          position = lineEnd + 1;
        } else if (open.filled < open.bytes.length) {
          // Copies up to the end of the blob or of the piece, whichever comes first. An empty blob
          // skips this branch and goes straight to its trailing newline.
          const copied = piece.copy(open.bytes, open.filled, position);
          open.filled += copied;
          position += copied;
        } else {
          if (piece[position++] !== LINE_END) fail("invalid-object", "Invalid Git blob framing.");
          contents.push(open.bytes);
          open = undefined;
        }
    },
    contents() {
      if (contents.length < files.length || open !== undefined || header !== "")
        fail("invalid-object", "Git did not return all project files.");
      return contents;
    },
  };
}

/** Pairs files with their contents, verifying each against its object id. */
async function verifyFiles(
  files: readonly InspectedFile[],
  contents: readonly Buffer[],
): Promise<readonly ImportedFile[]> {
  const slicer = createTimeSlicer();
  const verified: ImportedFile[] = [];
  for (const [index, bytes] of contents.entries()) {
    const file = files[index];
    const oid = await digestTimeSliced(gitObjectHasher("blob", bytes.length, "sha1"), bytes, slicer);
    if (file?.oid !== oid) fail("invalid-object", "Git blob integrity check failed.");
    verified.push({...file, sha256: await digestTimeSliced(createHash("sha256"), bytes, slicer), bytes});
  }
  return verified;
}
