import {createHash} from "node:crypto";
import {refuse} from "../export-errors.ts";
import type {CarriedRecord, ReadCarriedRecord, SourceGit, SourceView} from "../export-records.ts";
import {headFindings, keepBytes} from "../files/content-checks.ts";

const HEADER_BYTES = 1024;
const HEADER = /^([0-9a-f]{40}) (blob|tree|commit|tag) (\d+)$/;
const LINE_FEED = 0x0a;

/** Asks Git what names lead to. One answer a name: "<id> <type>", or a text which says that nothing is there. */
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

/** Takes one object's content in pieces. */
interface ObjectSink {
  update(bytes: Buffer): void;
  end(): void;
}

/**
 * Asks Git for objects, all in one run, and streams each into the sink that `visit` answers for it. A missing
 * object, or an answer out of form, refuses the repository as damaged.
 */
async function catFileBatch(
  git: SourceGit,
  oids: readonly string[],
  visit: (oid: string, type: string, size: number) => ObjectSink,
): Promise<void> {
  let header = "";
  let answered = 0;
  let sink: ObjectSink | undefined;
  let left = 0;

  const startObject = () => {
    const [, oid = "", type = "", size = ""] = HEADER.exec(header) ?? refuse("REPOSITORY_DAMAGED");
    if (oid !== oids[answered]) refuse("REPOSITORY_DAMAGED");
    answered++;
    header = "";
    left = Number(size);
    sink = visit(oid, type, left);
  };
  /** Takes what the current state needs from a piece and answers how much that was. */
  const take = (piece: Buffer): number => {
    if (sink === undefined) {
      const end = piece.indexOf(LINE_FEED);
      header += piece.toString("latin1", 0, end < 0 ? piece.length : end);
      if (header.length > HEADER_BYTES) refuse("REPOSITORY_DAMAGED");
      if (end < 0) return piece.length;
      startObject();
      return end + 1;
    }
    if (left > 0) {
      const body = piece.subarray(0, left);
      sink.update(body);
      left -= body.length;
      return body.length;
    }
    if (piece[0] !== LINE_FEED) refuse("REPOSITORY_DAMAGED");
    sink.end();
    sink = undefined;
    return 1;
  };

  await git(["cat-file", "--batch"], {
    input: oids.map(oid => `${oid}\n`).join(""),
    streamed: true,
    onStdout(piece) {
      for (let rest = piece; rest.length > 0; ) rest = rest.subarray(take(rest));
    },
  });
  if (sink !== undefined || header !== "" || answered !== oids.length) refuse("REPOSITORY_DAMAGED");
}

/** Learns size, digest and findings of the files whose content is the index's, asking once for each content. */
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
    const held = sharing.reduce((most, {path}) => Math.max(most, keepBytes(path, bytes)), 0);
    const head = Buffer.alloc(held);
    const sha256 = createHash("sha256");
    let position = 0;
    return {
      update(piece) {
        if (position < held) piece.copy(head, position);
        position += piece.length;
        sha256.update(piece);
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
