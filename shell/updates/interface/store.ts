import {randomUUID} from "node:crypto";
import {chmod, lstat, mkdir, readdir, rename, rm} from "node:fs/promises";
import {join, resolve} from "node:path";
import {createSerialQueue} from "#shared/serial-queue.ts";
import {boundedRead} from "#shell/files/bounded-read.ts";
import {fsyncDirectory, replacePrivateFile} from "#shell/files/private-files.ts";
import {LIMITS} from "../format/limits.ts";
import type {InterfaceUpdateManifest} from "../format/manifest.ts";
import {parseJson} from "../format/values.ts";
import {emptyRecord, type InterfaceUpdateRecord, installedVersions, normalizeRecord} from "./record.ts";
import {stage, type VerifiedInterfaceVersion} from "./version-folder.ts";

const STATE_NAME = "state.json";
const TEMPORARY_STATE = /^state\.json\..*\.tmp$/s;

const readdirSafe = (folder: string): Promise<string[]> => readdir(folder).catch(() => []);

const remove = (path: string) =>
  rm(path, {recursive: true, force: true}).catch(() => {
    // The next clean-up retries.
  });

export type InterfaceStore = ReturnType<typeof createInterfaceStore>;

/**
 * The installed interface versions:
 *
 *     state.json             the record
 *     staging/<uuid>/        a download being written
 *     versions/<version>/    the manifest's files and the receipt
 *
 * A folder is complete before the record names it, and is deleted only after a record without it is on disk.
 * A crash or a full disk at any point therefore leaves a usable store.
 */
export function createInterfaceStore(directory: string, now: () => number) {
  const root = resolve(directory);
  const stateFile = join(root, STATE_NAME);
  const staging = join(root, "staging");
  const versions = join(root, "versions");
  const folderOf = (version: string) => join(versions, version);

  /** Only versions verified by this process are ever served. */
  const verified = new Map<string, VerifiedInterfaceVersion>();
  let record = emptyRecord();
  /** The version that a download is moving into `versions/`. */
  let landing: string | undefined;
  const enqueueWrite = createSerialQueue();

  async function ensureStorage(): Promise<void> {
    for (const folder of [root, staging, versions]) {
      await mkdir(folder, {recursive: true, mode: 0o700});
      await chmod(folder, 0o700).catch(() => {
        // Not every file system has modes.
      });
    }
  }

  async function loadRecord(): Promise<void> {
    record = normalizeRecord(await boundedRead(stateFile, LIMITS.state).then(parseJson, () => undefined));
  }

  /** Removes what interrupted writes left behind. */
  async function collectGarbage(): Promise<void> {
    const leftovers = [
      ...(await readdirSafe(staging)).map(name => join(staging, name)),
      ...(await readdirSafe(root)).filter(name => TEMPORARY_STATE.test(name)).map(name => join(root, name)),
    ];
    for (const path of leftovers) {
      const status = await lstat(path).catch(() => undefined);
      if (status && status.mtimeMs <= now() - LIMITS.stagingAge) await remove(path);
    }
  }

  async function removeVersion(version: string): Promise<void> {
    verified.delete(version);
    await remove(folderOf(version));
  }

  async function gcVersions(saved: InterfaceUpdateRecord): Promise<void> {
    for (const name of await readdirSafe(versions)) {
      // The record in memory may already be ahead of the saved one.
      if ([landing, ...installedVersions(saved), ...installedVersions(record)].includes(name)) continue;
      await removeVersion(name);
    }
  }

  /**
   * Replaces the record at once, then writes it and deletes the versions it no longer names. Writes run in
   * call order. If one fails, the record in memory keeps the change and no folder is deleted.
   */
  function save(next: InterfaceUpdateRecord): Promise<void> {
    record = next;
    return enqueueWrite(async () => {
      const text = `${JSON.stringify(next, null, 2)}\n`;
      await replacePrivateFile(stateFile, text, {flush: true, createFolder: false});
      await fsyncDirectory(root);
      await gcVersions(next);
    });
  }

  const manifestOf = (version: string | null) => (version === null ? undefined : verified.get(version));

  return {
    verified,
    folderOf,
    save,
    record: () => record,
    manifestOf,
    /** The verified manifest of the current version; undefined for the built-in interface. */
    active: () => manifestOf(record.current),
    staged: () => manifestOf(record.staged),

    async open(): Promise<void> {
      await ensureStorage();
      await loadRecord();
      await collectGarbage();
    },

    /** Clears the in-memory state without touching the disk. */
    reset(): void {
      record = emptyRecord();
      verified.clear();
    },

    /** Installs a verified download as the staged version. */
    async add(
      manifest: InterfaceUpdateManifest,
      files: ReadonlyMap<string, Uint8Array>,
      envelope: Uint8Array,
    ): Promise<void> {
      const {version} = manifest;
      const target = join(staging, randomUUID());
      landing = version;
      try {
        await stage(target, files, envelope);
        await removeVersion(version);
        await rename(target, folderOf(version));
        await fsyncDirectory(versions);
        verified.set(version, manifest);
        await save({...record, staged: version});
      } finally {
        landing = undefined;
        await remove(target);
      }
    },
  };
}
