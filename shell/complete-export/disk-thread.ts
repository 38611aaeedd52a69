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

/** What a path's status tells a copy. */
export interface DiskStatus {
  readonly dev: number;
  readonly ino: number;
  readonly mode: number;
  readonly size: number;
}

/**
 * A thread that looks at many files. Through Node's asynchronous calls, each small file costs several times what a
 * plain tool needs, and the shell's windows would wait behind every digest. Calls are served in their order.
 */
export interface DiskThread extends AsyncDisposable {
  /** The status of each path, without following a link at its end; undefined where nothing is. */
  look(paths: readonly string[], signal: AbortSignal): Promise<(DiskStatus | undefined)[]>;
  /**
   * Hashes each file. One that is not the expected file, or that changes meanwhile, answers undefined. `onBytes` hears
   * of large files as they are read.
   */
  hash(
    files: readonly FileToHash[],
    signal: AbortSignal,
    onBytes: (bytes: number) => void,
  ): Promise<(HashedFile | undefined)[]>;
}

type Request = {readonly look: readonly string[]} | {readonly hash: readonly FileToHash[]};

interface Answer {
  readonly statuses?: (DiskStatus | undefined)[];
  readonly digests?: readonly (Digests | null)[];
  /** The first bytes of all hashed files, one after another. */
  readonly heads?: Uint8Array;
  /** Part of a large file was read; the answer itself is still to come. */
  readonly piece?: number;
  readonly failure?: {readonly message: string; readonly code: string | undefined};
}
type Digests = readonly [bytes: number, sha256: string, oid: string, headBytes: number];

export function startDiskThread(): DiskThread {
  // The program travels as text: the bundled shell is one file and has none that a thread could load.
  const thread = new Worker(`(${threadProgram})(${stamp}, ${CREDENTIAL_PROBE_BYTES})`, {eval: true});
  let calls = 0;

  const ask = async (
    request: Request,
    signal: AbortSignal,
    onBytes?: (bytes: number) => void,
  ): Promise<Answer> => {
    check(signal);
    const call = ++calls;
    const {promise, resolve, reject} = Promise.withResolvers<Answer>();
    const onMessage = (message: {readonly call: number; readonly answer: Answer}) => {
      if (message.call !== call) return;
      const {piece, failure} = message.answer;
      if (piece !== undefined) onBytes?.(piece);
      else if (failure !== undefined) reject(Object.assign(new Error(failure.message), {code: failure.code}));
      else resolve(message.answer);
    };
    // In the middle of a file the thread hears nothing. It is ended, and the call with it.
    const onAbort = () => void thread.terminate();
    const onExit = () => reject(cancelled());
    thread.on("message", onMessage).on("error", reject).on("exit", onExit);
    signal.addEventListener("abort", onAbort, {once: true});
    thread.postMessage({call, request});
    try {
      return await promise;
    } finally {
      signal.removeEventListener("abort", onAbort);
      thread.off("message", onMessage).off("error", reject).off("exit", onExit);
    }
  };

  return {
    look: async (paths, signal) => (await ask({look: paths}, signal)).statuses ?? [],
    async hash(files, signal, onBytes) {
      const {digests = [], heads = new Uint8Array()} = await ask({hash: files}, signal, onBytes);
      return unpack(digests, heads);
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
function threadProgram(stampOf: typeof stamp, probeBytes: number): void {
  const {parentPort} = process.getBuiltinModule("node:worker_threads");
  const fs = process.getBuiltinModule("node:fs");
  const {createHash, hash} = process.getBuiltinModule("node:crypto");
  const readOnly = fs.constants.O_RDONLY | fs.constants.O_NOFOLLOW | fs.constants.O_NONBLOCK;
  /** In front of the contents there is room for the header with which Git hashes them. */
  const frontBytes = 64;
  const block = Buffer.allocUnsafeSlow(frontBytes + 1024 * 1024 + 1);
  const buffer = block.subarray(frontBytes);
  const headerFor = (size: number) => `blob ${size}\0`;
  let call = 0;
  const reply = (answer: Answer) => parentPort?.postMessage({call, answer});

  /** What is missing, or lies behind something that is no folder, answers undefined. */
  const unlessGone = <Found>(find: () => Found): Found | undefined => {
    try {
      return find();
    } catch (error) {
      const code = error instanceof Error && "code" in error ? error.code : undefined;
      if (code === "ENOENT" || code === "ENOTDIR" || code === "ELOOP") return undefined;
      throw error;
    }
  };

  const look = (path: string): DiskStatus | undefined =>
    unlessGone(() => {
      const {dev, ino, mode, size} = fs.lstatSync(path);
      return {dev, ino, mode, size};
    });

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
      reply({piece: bytes});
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

  const hashAll = (files: readonly FileToHash[]): Answer => {
    const contents = files.map(file => unlessGone(() => hashFile(file)) ?? null);
    return {
      digests: contents.map(found => found && [found[0], found[1], found[2], found[3].length]),
      heads: Buffer.concat(contents.flatMap(found => found?.[3] ?? [])),
    };
  };

  parentPort?.on("message", (message: {readonly call: number; readonly request: Request}) => {
    const {request} = message;
    call = message.call;
    try {
      reply("look" in request ? {statuses: request.look.map(look)} : hashAll(request.hash));
    } catch (error) {
      const code = error instanceof Error && "code" in error ? String(error.code) : undefined;
      reply({failure: {message: String(error), code}});
    }
  });
}
