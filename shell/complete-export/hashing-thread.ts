import {Worker} from "node:worker_threads";
import {CREDENTIAL_PROBE_BYTES} from "../../shared/complete-copy/credential-rules.ts";
import {stamp} from "../../shared/files/plain-files.ts";
import {cancelled, check} from "./export-errors.ts";

export interface FileToHash {
  readonly path: string;
  readonly isLink: boolean;
  /** The file that must stand there, whatever its name leads to by now. */
  readonly dev: number;
  readonly ino: number;
  /** The largest size at which the answer's head holds all of the file. */
  readonly wholeUpTo: number;
}

export interface HashedFile {
  readonly bytes: number;
  readonly sha256: string;
  /** Git's id of the content. */
  readonly oid: string;
  /** Its first bytes. */
  readonly head: Buffer;
}

/**
 * A thread that hashes files. Through Node's asynchronous file calls, many small files cost several times what a
 * plain checksum tool needs, and the shell's windows would wait behind every digest. One thread keeps up with the
 * disk; each further one would cost more memory than time it saves.
 */
export interface HashingThread extends AsyncDisposable {
  /**
   * Hashes some files one after another; the thread serves one call at a time. A file that is not the expected one,
   * or that changes meanwhile, answers undefined. `onBytes` hears of large files as they are read.
   */
  hash(
    files: readonly FileToHash[],
    signal: AbortSignal,
    onBytes: (bytes: number) => void,
  ): Promise<(HashedFile | undefined)[]>;
}

type Message =
  | {readonly kind: "piece"; readonly bytes: number}
  /** The heads of all hashed files follow each other in one block. */
  | {readonly kind: "hashed"; readonly digests: readonly (Digests | null)[]; readonly heads: Uint8Array}
  | {readonly kind: "failed"; readonly message: string; readonly code: string | undefined};
type Digests = readonly [bytes: number, sha256: string, oid: string, headBytes: number];

export function startHashingThread(): HashingThread {
  // The program travels as text: the bundled shell is one file and has none that a thread could load.
  const thread = new Worker(`(${hashingProgram})(${stamp}, ${CREDENTIAL_PROBE_BYTES})`, {eval: true});
  return {
    async hash(files, signal, onBytes) {
      check(signal);
      const {promise, resolve, reject} = Promise.withResolvers<(HashedFile | undefined)[]>();
      const onMessage = (message: Message) => {
        if (message.kind === "piece") onBytes(message.bytes);
        else if (message.kind === "hashed") resolve(unpack(message.digests, message.heads));
        else reject(Object.assign(new Error(message.message), {code: message.code}));
      };
      // In the middle of a file the thread hears nothing; it is ended, and only then is the call over.
      const onAbort = () => void thread.terminate().then(() => reject(cancelled()), reject);
      thread.on("message", onMessage).on("error", reject);
      signal.addEventListener("abort", onAbort, {once: true});
      thread.postMessage(files);
      try {
        return await promise;
      } finally {
        signal.removeEventListener("abort", onAbort);
        thread.off("message", onMessage).off("error", reject);
      }
    },
    async [Symbol.asyncDispose]() {
      await thread.terminate();
    },
  };
}

function unpack(digests: readonly (Digests | null)[], heads: Uint8Array): (HashedFile | undefined)[] {
  let position = 0;
  return digests.map(found => {
    if (found === null) return undefined;
    const [bytes, sha256, oid, headBytes] = found;
    const head = Buffer.from(heads.buffer, heads.byteOffset + position, headBytes);
    position += headBytes;
    return {bytes, sha256, oid, head};
  });
}

/** Runs on a thread, as text: it can use nothing but its parameters and what the platform itself offers. */
function hashingProgram(stampOf: typeof stamp, probeBytes: number): void {
  const {parentPort} = process.getBuiltinModule("node:worker_threads");
  const fs = process.getBuiltinModule("node:fs");
  const {createHash, hash} = process.getBuiltinModule("node:crypto");
  const readOnly = fs.constants.O_RDONLY | fs.constants.O_NOFOLLOW | fs.constants.O_NONBLOCK;
  /** In front of the contents there is room for the header with which Git hashes them. */
  const frontBytes = 64;
  const block = Buffer.allocUnsafeSlow(frontBytes + 1024 * 1024 + 1);
  const buffer = block.subarray(frontBytes);
  const headerFor = (size: number) => `blob ${size}\0`;

  type Content = readonly [bytes: number, sha256: string, oid: string, head: Buffer] | null;

  /** At one go, which leaves nothing behind to collect. */
  const hashBuffer = (size: number, headBytes: number): Content => {
    const header = headerFor(size);
    const start = frontBytes - header.length;
    block.write(header, start, "latin1");
    const content = buffer.subarray(0, size);
    const blob = block.subarray(start, frontBytes + size);
    return [size, hash("sha256", content), hash("sha1", blob), Buffer.from(content.subarray(0, headBytes))];
  };

  const hashSmall = (handle: number, size: number, headBytes: number): Content => {
    // Only at its end does a file answer less than it is asked for.
    const bytes = fs.readSync(handle, buffer, 0, size + 1, 0);
    return bytes === size ? hashBuffer(size, headBytes) : null;
  };

  const hashLarge = (handle: number, size: number, headBytes: number): Content => {
    const sha256 = createHash("sha256");
    const oid = createHash("sha1").update(headerFor(size));
    let head = Buffer.alloc(0);
    let position = 0;
    while (position <= size) {
      const bytes = fs.readSync(handle, buffer, 0, buffer.length, position);
      if (bytes === 0) break;
      const piece = buffer.subarray(0, bytes);
      if (position === 0) head = Buffer.from(piece.subarray(0, headBytes));
      sha256.update(piece);
      oid.update(piece);
      position += bytes;
      parentPort?.postMessage({kind: "piece", bytes});
    }
    return position === size ? [size, sha256.digest("hex"), oid.digest("hex"), head] : null;
  };

  const hashLink = (path: string, size: number): Content => {
    const text = fs.readlinkSync(path, {encoding: "buffer"});
    return text.length === size && text.copy(buffer) === size ? hashBuffer(size, size) : null;
  };

  const hashFile = ({path, isLink, dev, ino, wholeUpTo}: FileToHash): Content => {
    const handle = isLink ? undefined : fs.openSync(path, readOnly);
    try {
      const before = handle === undefined ? fs.lstatSync(path) : fs.fstatSync(handle);
      const {size} = before;
      if (before.dev !== dev || before.ino !== ino) return null;
      let content: Content = null;
      if (handle === undefined) content = before.isSymbolicLink() ? hashLink(path, size) : null;
      else if (before.isFile()) {
        const headBytes = size <= wholeUpTo ? size : probeBytes;
        const read = size < buffer.length ? hashSmall : hashLarge;
        content = read(handle, size, headBytes);
      }
      // The path still leads to the same file, and nothing of it changed.
      return stampOf(fs.lstatSync(path)) === stampOf(before) ? content : null;
    } finally {
      if (handle !== undefined) fs.closeSync(handle);
    }
  };

  const hashOrMiss = (file: FileToHash): Content => {
    try {
      return hashFile(file);
    } catch (error) {
      // The file, or a folder on its way, was removed or replaced.
      const code = error instanceof Error && "code" in error ? error.code : undefined;
      if (code === "ENOENT" || code === "ENOTDIR" || code === "ELOOP") return null;
      throw error;
    }
  };

  parentPort?.on("message", (files: readonly FileToHash[]) => {
    let answer: Message;
    try {
      const contents = files.map(hashOrMiss);
      answer = {
        kind: "hashed",
        digests: contents.map(found => found && [found[0], found[1], found[2], found[3].length]),
        heads: Buffer.concat(contents.flatMap(found => found?.[3] ?? [])),
      };
    } catch (error) {
      const code = error instanceof Error && "code" in error ? String(error.code) : undefined;
      answer = {kind: "failed", message: String(error), code};
    }
    parentPort.postMessage(answer);
  });
}
