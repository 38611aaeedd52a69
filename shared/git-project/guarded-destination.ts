import {
  type BigIntStats,
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  realpathSync,
  rmdirSync,
  unlinkSync,
  writeSync,
} from "node:fs";
import {dirname, join} from "node:path";
import {createTimeSlicer} from "../time-slicing.ts";
import {fail, GitProjectError} from "./transfer-settings.ts";

type Identity = Pick<BigIntStats, "dev" | "ino">;

/**
 * A new folder that is written while other processes may be changing the file system. Every ancestor is stat-ed
 * before and after each step, so that nothing is written or removed elsewhere. Checks and steps are synchronous to
 * keep the TOCTOU window small.
 */
export interface GuardedDestination {
  /** Creates the destination folder. */
  make(): void;
  /** Writes a new file and any missing parent folders. `path` is relative to the destination. */
  writeFile(path: string, bytes: Uint8Array, mode: number): Promise<void>;
  /** Throws if the destination or any file written to it has changed. */
  assertAll(): Promise<void>;
  /** Removes what was created here, skipping anything that has since been replaced. */
  clean(): Promise<void>;
}

/** Guards a folder that does not exist yet. Its parent must exist. */
export function guardDestination(destination: string): GuardedDestination {
  const slicer = createTimeSlicer();
  const known = new Map<string, Identity>();
  const ownedFolders: string[] = [];
  const ownedFiles = new Map<string, Identity>();

  const remember = (folder: string) => {
    const status = failAsChanged(() => lstatSync(folder, {bigint: true}));
    if (!status.isDirectory()) changed();
    known.set(folder, status);
  };

  const assertAncestry = (folder: string) =>
    failAsChanged(() => {
      for (const path of pathsTo(folder)) {
        const status = lstatSync(path, {bigint: true});
        if (!status.isDirectory() || !isSame(status, known.get(path))) changed();
      }
      if (realpathSync.native(folder) !== folder) changed();
    });

  const makeFolder = (folder: string) => {
    mkdirSync(folder, {mode: 0o700});
    remember(folder);
    ownedFolders.push(folder);
  };

  const makeFoldersTo = (folder: string) => {
    for (const path of pathsTo(folder)) {
      if (known.has(path)) continue;
      assertAncestry(dirname(path));
      failAsChanged(() => makeFolder(path));
    }
    assertAncestry(folder);
  };

  /** Checks a file's identity and its ancestors', and for an open file also its size. */
  const assertFile = (
    path: string,
    identity: Identity,
    opened?: {readonly file: number; readonly size: number},
  ) => {
    assertAncestry(dirname(path));
    failAsChanged(() => {
      const statuses = [lstatSync(path, {bigint: true})];
      if (opened) statuses.push(fstatSync(opened.file, {bigint: true}));
      for (const status of statuses)
        if (
          !status.isFile() ||
          status.nlink !== 1n ||
          !isSame(status, identity) ||
          (opened && status.size !== BigInt(opened.size))
        )
          changed();
    });
    assertAncestry(dirname(path));
  };

  for (const folder of pathsTo(dirname(destination))) remember(folder);

  return {
    make() {
      assertAncestry(dirname(destination));
      makeFolder(destination);
    },

    async writeFile(relative, bytes, mode) {
      if (slicer.shouldYield()) await slicer.yield();
      const path = join(destination, relative);
      makeFoldersTo(dirname(path));
      const file = openSync(path, CREATE, mode);
      try {
        const identity = fstatSync(file, {bigint: true});
        // O_NOFOLLOW only protects the last path segment, so the ancestors must be checked too.
        assertFile(path, identity, {file, size: 0});
        ownedFiles.set(path, identity);
        for (let written = 0; written < bytes.length; ) {
          written += writeSync(file, bytes, written, Math.min(CHUNK_BYTES, bytes.length - written));
          if (slicer.shouldYield()) await slicer.yield();
        }
        assertFile(path, identity, {file, size: bytes.length});
        fchmodSync(file, mode);
        assertFile(path, identity, {file, size: bytes.length});
      } finally {
        closeSync(file);
      }
    },

    async assertAll() {
      for (const [path, identity] of ownedFiles) {
        assertFile(path, identity);
        if (slicer.shouldYield()) await slicer.yield();
      }
      assertAncestry(destination);
    },

    async clean() {
      for (const [path, identity] of [...ownedFiles].reverse()) {
        tryRemove(() => {
          assertFile(path, identity);
          unlinkSync(path);
        });
        if (slicer.shouldYield()) await slicer.yield();
      }
      for (const folder of ownedFolders.toReversed())
        tryRemove(() => {
          assertAncestry(folder);
          rmdirSync(folder);
        });
    },
  };
}

const CHUNK_BYTES = 1024 * 1024;
const CREATE = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | constants.O_NOFOLLOW;

/** This folder and all its ancestors, root first. */
function pathsTo(folder: string): readonly string[] {
  const parent = dirname(folder);
  return parent === folder ? [folder] : [...pathsTo(parent), folder];
}

function isSame(status: BigIntStats, identity: Identity | undefined): boolean {
  return status.dev === identity?.dev && status.ino === identity.ino;
}

function changed(): never {
  fail("destination-changed", "The project destination changed during import.");
}

function failAsChanged<Result>(action: () => Result): Result {
  try {
    return action();
  } catch (error) {
    if (error instanceof GitProjectError) throw error;
    changed();
  }
}

/** Leaves an entry in place if it can no longer be proven to be ours. */
function tryRemove(removal: () => void): void {
  try {
    removal();
  } catch {
    // The entry has changed, or the folder is not empty.
  }
}
