import {createHash} from "node:crypto";
import {constants} from "node:fs";
import {copyFile, lstat, open, readFile, rm} from "node:fs/promises";
import {join} from "node:path";
import * as z from "zod/mini";
import {isSha256} from "#shared/bytes/digests.ts";
import {FULL_PROJECT_PART_ORDER, isObjectId} from "#shared/complete-copy/copy-names.ts";
import type {ManifestHead, ManifestWorking} from "#shared/complete-copy/manifest-records.ts";
import {openPlainFile, stamp} from "#shared/files/plain-files.ts";
import type {FullProjectExport, FullProjectExportPart} from "#shell/complete-export/complete-export.ts";
import {isPrivateFile, isSameJSON, readOptionalJSON, writePrivateJSON} from "../brokers/private-records.ts";
import type {CreationFolder} from "./creation-records.ts";
import {PreparationError} from "./errors.ts";
import {exportIdentity} from "./project-state.ts";

const captureSchema = z.object({
  fingerprint: z.string(),
  head: z.unknown(),
  working: z.object({
    kind: z.enum(["clean", "snapshot"]),
    commit: z.string().check(z.refine(isObjectId)),
    tree: z.string(),
  }),
  parts: z.array(
    z.object({
      name: z.enum(FULL_PROJECT_PART_ORDER),
      file: z.string(),
      bytes: z.int().check(z.nonnegative()),
      sha256: z.string().check(z.refine(isSha256)),
      mtimeMs: z.number(),
    }),
  ),
});

const manifestSchema = z.object({
  head: z.unknown(),
  refs: z.unknown(),
  working: z.object({tree: z.string()}),
});

/** The first export of a creation. Every attempt publishes this one, so that a retry never invents a new commit. */
export interface Capture {
  readonly fingerprint: string;
  readonly head: ManifestHead;
  readonly working: Pick<ManifestWorking, "kind" | "commit" | "tree">;
  readonly parts: readonly FullProjectExportPart[];
}

const partFile = (creation: CreationFolder, name: string) => join(creation.path, `${name}.bundle`);

/**
 * Returns the identity that the creation's records use for the project's state. Earlier versions derived it from the
 * index too, so a capture of theirs is recognized by its contents.
 */
export async function recordedIdentity(creation: CreationFolder, fresh: FullProjectExport): Promise<string> {
  const identity = exportIdentity(fresh);
  const {data: capture} = captureSchema.safeParse(await readOptionalJSON(creation.captureFile));
  if (!capture || capture.fingerprint === identity) return identity;
  try {
    const manifest = manifestSchema.parse(JSON.parse(await readFile(partFile(creation, "manifest"), "utf8")));
    return exportIdentity({manifest}) === identity ? capture.fingerprint : identity;
  } catch {
    // A damaged capture matches no project.
    return identity;
  }
}

/** Returns the verified capture, which must be of the same project state as `fresh`. Takes it if there is none. */
export async function loadCapture(
  creation: CreationFolder,
  fresh: FullProjectExport,
  signal: AbortSignal,
): Promise<Capture> {
  const {head, working} = fresh.manifest;
  const stored = (await readOptionalJSON(creation.captureFile)) ?? (await takeCapture(creation, fresh));
  const {data: capture} = captureSchema.safeParse(stored);
  const isCompatible =
    capture?.fingerprint === (await recordedIdentity(creation, fresh)) &&
    isSameJSON(capture.head, head) &&
    capture.working.tree === working.tree &&
    capture.parts.every(part => part.file === partFile(creation, part.name));
  if (!isCompatible) throw new PreparationError("incompatibleCapture");
  for (const part of capture.parts)
    if (!(await isIntact(part, signal))) throw new PreparationError("captureChanged");
  return {...capture, head};
}

async function takeCapture(creation: CreationFolder, fresh: FullProjectExport): Promise<Capture> {
  // Without a capture record, any copies are from an interrupted attempt and nothing refers to them.
  for (const name of FULL_PROJECT_PART_ORDER) await rm(partFile(creation, name), {force: true});
  const parts: FullProjectExportPart[] = [];
  for (const part of fresh.parts) {
    const file = partFile(creation, part.name);
    await copyFile(part.file, file, constants.COPYFILE_EXCL);
    await using copy = await open(file, "r");
    await copy.chmod(0o600);
    await copy.sync();
    parts.push({...part, file});
  }
  const {head, working} = fresh.manifest;
  const capture: Capture = {fingerprint: exportIdentity(fresh), head, working, parts};
  await writePrivateJSON(creation.captureFile, capture);
  return capture;
}

async function isIntact({file, bytes, sha256}: FullProjectExportPart, signal: AbortSignal): Promise<boolean> {
  const before = await lstat(file).catch(() => undefined);
  if (!before || !isPrivateFile(before) || before.size !== bytes) return false;
  await using opened = await openPlainFile(file);
  const isUnchanged = async () =>
    [await opened.stat(), await lstat(file)].every(now => isPrivateFile(now) && stamp(now) === stamp(before));
  if (!(await isUnchanged())) return false;
  const hash = createHash("sha256");
  // `end` is inclusive, so a file that has grown contributes one byte too many.
  for await (const chunk of opened.createReadStream({end: bytes, autoClose: false})) {
    signal.throwIfAborted();
    hash.update(chunk);
  }
  return hash.digest("hex") === sha256 && (await isUnchanged());
}
