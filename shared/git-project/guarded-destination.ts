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
 * A new folder that is filled while other programs may change the file system around it. Every folder from the root of
 * the file system down is looked at before and after each step, so that nothing is written or removed elsewhere. Looks and
 * steps do not wait for the event loop in between: the less time passes, the better.
 */
export interface GuardedDestination {
  /** Makes the destination itself. */
  make(): void;
  /** Writes a new file, with the folders that it needs. `path` is relative to the destination. */
  writeFile(path: string, bytes: Uint8Array, mode: number): Promise<void>;
  /** Refuses when a file written here, or the destination, is no longer what it was. */
  assertAll(): Promise<void>;
  /** Removes what was made here, as far as it is provably the same. */
  clean(): Promise<void>;
}

/** Watches over a folder that is still to be made in an existing one. */
export function guardDestination(destination: string): GuardedDestination {
  const slicer = createTimeSlicer();
  const known = new Map<string, Identity>();
  const ownedFolders: string[] = [];
  const ownedFiles = new Map<string, Identity>();

  const remember = (folder: string) => {
    const status = orChanged(() => lstatSync(folder, {bigint: true}));
    if (!status.isDirectory()) changed();
    known.set(folder, status);
  };

  const assertAncestry = (folder: string) =>
    orChanged(() => {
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
      orChanged(() => makeFolder(path));
    }
    assertAncestry(folder);
  };

  /** Ties a file to its path through folders that are all known; an open one of this size as well. */
  const assertFile = (
    path: string,
    identity: Identity,
    opened?: {readonly file: number; readonly size: number},
  ) => {
    assertAncestry(dirname(path));
    orChanged(() => {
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
        // Refusing a link at the end of a path protects the file alone; only the whole chain tells where it lies.
        assertFile(path, identity, {file, size: 0});
        ownedFiles.set(path, identity);
        for (let written = 0; written < bytes.length; ) {
          written += writeSync(file, bytes, written, Math.min(PIECE_BYTES, bytes.length - written));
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
        orLeave(() => {
          assertFile(path, identity);
          unlinkSync(path);
        });
        if (slicer.shouldYield()) await slicer.yield();
      }
      for (const folder of ownedFolders.toReversed())
        orLeave(() => {
          assertAncestry(folder);
          rmdirSync(folder);
        });
    },
  };
}

const PIECE_BYTES = 1024 * 1024;
const CREATE = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | constants.O_NOFOLLOW;

/** Every folder from the root of the file system down to this one. */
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

function orChanged<Answer>(look: () => Answer): Answer {
  try {
    return look();
  } catch (error) {
    if (error instanceof GitProjectError) throw error;
    changed();
  }
}

/** What is no longer provably ours stays where it is. */
function orLeave(removal: () => void): void {
  try {
    removal();
  } catch {
    // Changed, or not empty.
  }
}
