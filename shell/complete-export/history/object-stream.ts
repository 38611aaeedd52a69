import {createHash} from "node:crypto";
import {refuse} from "../export-errors.ts";
import type {CarriedRecord, ReadCarriedRecord, SourceGit, SourceView} from "../export-records.ts";
import {headFindings, keepBytes} from "../files/content-checks.ts";

const HEADER_BYTES = 1024;
const HEADER = /^([0-9a-f]{40}) (blob|tree|commit|tag) (\d+)$/;
const LINE_FEED = 0x0a;

/** Resolves object names. Returns one line per name: "<id> <type>", or Git's "<name> missing". */
export async function findObjects(git: SourceGit, names: readonly string[]): Promise<string[]> {
  if (names.length === 0) return [];
  const {stdout} = await git(["cat-file", "--batch-check=%(objectname) %(objecttype)"], {
    input: `${names.join("\n")}\n`,
    streamed: true,
    failure: "REPOSITORY_DAMAGED",
  });
  const lines = stdout.toString("latin1").split("\n");
  if (lines.pop() !== "" || lines.length !== names.length) refuse("REPOSITORY_DAMAGED");
  return lines;
}

/** Looks up paths in a commit's tree; the result has the format of `findObjects`. */
export function entriesInCommit(
  git: SourceGit,
  commit: string,
  files: readonly {readonly path: string}[],
): Promise<string[]> {
  return findObjects(
    git,
    files.map(({path}) => `${commit}:${path}`),
  );
}

/** Receives one object's content in chunks. */
interface ObjectSink {
  update(bytes: Buffer): void;
  end(): void;
}

/**
 * Streams each object of one `cat-file --batch` run into the sink that `visit` returns for it. Throws
 * REPOSITORY_DAMAGED for a missing object or malformed output.
 */
async function catFileBatch(
  git: SourceGit,
  oids: readonly string[],
  visit: (oid: string, type: string, size: number) => ObjectSink,
): Promise<void> {
  let header = "";
  let received = 0;
  let sink: ObjectSink | undefined;
  let left = 0;

  const startObject = () => {
    const [, oid = "", type = "", size = ""] = HEADER.exec(header) ?? refuse("REPOSITORY_DAMAGED");
    if (oid !== oids[received]) refuse("REPOSITORY_DAMAGED");
    received++;
    header = "";
    left = Number(size);
    sink = visit(oid, type, left);
  };
  /** Consumes what the parser's current state needs and returns the number of bytes consumed. */
  const take = (chunk: Buffer): number => {
    if (sink === undefined) {
      const end = chunk.indexOf(LINE_FEED);
      header += chunk.toString("latin1", 0, end < 0 ? chunk.length : end);
      if (header.length > HEADER_BYTES) refuse("REPOSITORY_DAMAGED");
      if (end < 0) return chunk.length;
      startObject();
      return end + 1;
    }
    if (left > 0) {
      const body = chunk.subarray(0, left);
      sink.update(body);
      left -= body.length;
      return body.length;
    }
    if (chunk[0] !== LINE_FEED) refuse("REPOSITORY_DAMAGED");
    sink.end();
    sink = undefined;
    return 1;
  };

  await git(["cat-file", "--batch"], {
    input: oids.map(oid => `${oid}\n`).join(""),
    streamed: true,
    onStdout(chunk) {
      for (let rest = chunk; rest.length > 0; ) rest = rest.subarray(take(rest));
    },
  });
  if (sink !== undefined || header !== "" || received !== oids.length) refuse("REPOSITORY_DAMAGED");
}

/** Computes size, digest and content checks for files taken from the index, reading each blob once. */
export async function readCarried(
  {git}: Pick<SourceView, "git">,
  carried: readonly CarriedRecord[],
): Promise<ReadCarriedRecord[]> {
  if (carried.length === 0 || git === undefined) return [];
  const byOid = Map.groupBy(carried, record => record.oid);
  const read = new Map<CarriedRecord, ReadCarriedRecord>();
  await catFileBatch(git, [...byOid.keys()], (oid, type, bytes) => {
    if (type !== "blob") refuse("REPOSITORY_DAMAGED");
    const sharing = byOid.get(oid) ?? [];
    const held = sharing.reduce((max, {path}) => Math.max(max, keepBytes(path, bytes)), 0);
    const head = Buffer.alloc(held);
    const sha256 = createHash("sha256");
    let position = 0;
    return {
      update(chunk) {
        if (position < held) chunk.copy(head, position);
        position += chunk.length;
        sha256.update(chunk);
      },
      end() {
        const digest = sha256.digest("hex");
        for (const record of sharing) {
          const {path, mode} = record;
          const findings = headFindings(path, mode, bytes, head.subarray(0, keepBytes(path, bytes)));
          read.set(record, {...record, bytes, sha256: digest, ...findings});
        }
      },
    };
  });
  return carried.map(record => read.get(record) ?? refuse("REPOSITORY_DAMAGED"));
}
