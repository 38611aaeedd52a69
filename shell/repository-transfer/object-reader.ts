import type {Hash} from "node:crypto";
import {open} from "node:fs/promises";
import {join} from "node:path";
import {PassThrough} from "node:stream";
import {
  type GitObjectFormat,
  type GitObjectType,
  gitObjectHasher,
  oidPattern,
} from "#shared/bytes/digests.ts";
import {runProcess} from "#shared/processes/run-process.ts";
import type {TransferLimits} from "#shared/repository-transfer/repository-transfer.ts";
import {refuseTransfer, sourceError} from "#shared/repository-transfer/transfer-errors.ts";
import {isObjectType, type TransferObject} from "#shared/repository-transfer/transfer-records.ts";
import {isLfsPointer} from "../git/metadata-reads.ts";
import {checkNotAborted, environment, gitFlags} from "../git/sealed-git.ts";
import {SMALL_BYTES, writePayload} from "./small-files.ts";

const LINE_FEED = 0x0a;
const HEADER_BYTES = 1024;
const CHUNK_BYTES = 65_536;
const CLOSE_MS = 1000;

export interface ReadObject extends TransferObject {
  /** The contents of a small object. */
  readonly body: Buffer | undefined;
}

/**
 * Reads the source's objects through one long-running `git cat-file --batch`. Each object is streamed into the
 * archive and verified against the requested id.
 */
export class ObjectReader {
  readonly #format: GitObjectFormat;
  readonly #signal: AbortSignal;
  readonly #requests = new PassThrough();
  readonly #responses = new PassThrough();
  readonly #output: AsyncIterator<Buffer> = this.#responses[Symbol.asyncIterator]();
  readonly #kill = new AbortController();
  readonly #ended: Promise<unknown>;
  #unread: Buffer = Buffer.alloc(0);

  /** `control` contains the private repository "repo.git"; `objects` is the source's object store. */
  constructor(control: string, objects: string, format: GitObjectFormat, signal: AbortSignal) {
    this.#format = format;
    this.#signal = signal;
    // Any failure ends the response stream early, which `take` reports.
    this.#ended = runProcess(
      "git",
      [...gitFlags, "--git-dir", join(control, "repo.git"), "cat-file", "--batch"],
      {
        cwd: control,
        env: environment(control, objects),
        signal: AbortSignal.any([signal, this.#kill.signal]),
        timeoutMs: null,
        input: this.#requests,
        stdout: this.#responses,
      },
    );
  }

  /** Returns up to `count` bytes of Git's output. */
  async take(count: number): Promise<Buffer> {
    checkNotAborted(this.#signal);
    if (this.#unread.length === 0) {
      const chunk = await this.#output.next();
      checkNotAborted(this.#signal);
      if (chunk.done) refuseTransfer("GIT_READ_FAILED", "Git could not read the complete object graph.");
      this.#unread = chunk.value;
    }
    const bytes = this.#unread.subarray(0, count);
    this.#unread = this.#unread.subarray(count);
    return bytes;
  }

  async line(): Promise<string> {
    let line = "";
    for (;;) {
      const [byte = LINE_FEED] = await this.take(1);
      if (byte === LINE_FEED) return line;
      if (line.length === HEADER_BYTES)
        refuseTransfer("INVALID_GIT_OBJECT", "The Git object header is invalid.");
      line += String.fromCharCode(byte);
    }
  }

  /** Stores an object in the archive at `output`. `remaining` caps its size in addition to `limits`. */
  async object(oid: string, output: string, limits: TransferLimits, remaining: number): Promise<ReadObject> {
    checkNotAborted(this.#signal);
    if (!oidPattern(this.#format).test(oid)) throw sourceError("INVALID_OID");
    this.#requests.write(`${oid}\n`);
    const {type, size} = parseHeader(await this.line(), oid);
    if (!Number.isSafeInteger(size) || size > Math.min(limits.maxObjectBytes, remaining))
      refuseTransfer("LIMIT_EXCEEDED", "The original Git object graph exceeds the supported capacity.");

    const path = join(output, "objects", oid);
    const body = size <= SMALL_BYTES ? await this.#smallBody(size) : undefined;
    const hash = gitObjectHasher(type, size, this.#format);
    if (body === undefined) await this.#storeBody(path, size, hash);
    else hash.update(body);
    const [end] = await this.take(1);
    if (end !== LINE_FEED || hash.digest("hex") !== oid)
      refuseTransfer("INVALID_GIT_OBJECT", "Git object bytes do not match their original identity.");
    if (type === "blob" && body !== undefined && isLfsPointer(body))
      refuseTransfer("UNSUPPORTED_LFS", "Git history contains LFS pointers without a verified LFS archive.");
    if (body !== undefined) await writePayload(path, body);
    return {oid, type, size, body};
  }

  async #smallBody(size: number): Promise<Buffer> {
    const chunks: Buffer[] = [];
    for (let left = size; left > 0; left -= chunks.at(-1)?.length ?? 0) chunks.push(await this.take(left));
    return Buffer.concat(chunks);
  }

  async #storeBody(path: string, size: number, hash: Hash): Promise<void> {
    await using file = await open(path, "wx", 0o600);
    let left = size;
    while (left > 0) {
      const chunk = await this.take(Math.min(left, CHUNK_BYTES));
      left -= chunk.length;
      hash.update(chunk);
      await file.writeFile(chunk);
    }
  }

  async close(): Promise<void> {
    this.#requests.end();
    // Git would block writing a response that is no longer read.
    this.#responses.destroy();
    const timer = setTimeout(() => this.#kill.abort(), CLOSE_MS);
    await this.#ended;
    clearTimeout(timer);
  }
}

function parseHeader(header: string, oid: string): {type: GitObjectType; size: number} {
  if (header === `${oid} missing`) throw sourceError("UNSUPPORTED_MISSING_OBJECT");
  const [name, type, size = "", ...rest] = header.split(" ");
  if (name !== oid || !isObjectType(type) || !/^(?:0|[1-9][0-9]*)$/.test(size) || rest.length > 0)
    refuseTransfer("INVALID_GIT_OBJECT", "The Git object identity or type is invalid.");
  return {type, size: Number(size)};
}
