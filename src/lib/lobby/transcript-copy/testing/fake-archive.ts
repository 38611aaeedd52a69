import type {
  HistoryArchiveAgentLink,
  HistoryArchiveFailure,
  HistoryArchiveRecord,
  HistoryArchiveSource,
} from "#shared/bridge/transcripts.ts";
import type {HistoryArchiveBridge} from "#src/lib/lobby/local-import/import-bridge.ts";
import {discovery, testCheckout} from "#src/lib/lobby/local-import/testing/import-fixtures.ts";

/** Every line has this length, so offsets are easy to read in assertions. */
const LINE_BYTES = 100;

export const MALFORMED_LINE = Symbol("malformed");
export const UNFINISHED_LINE = Symbol("unfinished");

export interface FakeSessionFile {
  readonly sessionId: string;
  readonly lines: unknown[];
  readonly subagent?: boolean;
  readonly agent?: HistoryArchiveAgentLink;
  /** Increase it after changing a line in place. */
  version?: number;
}

function testSource(file: FakeSessionFile): HistoryArchiveSource {
  const {sessionId, lines, agent, subagent = agent !== undefined, version = 0} = file;
  const revision = String(version * 1000 + lines.length).padStart(64, "0");
  const bytes = lines.length * LINE_BYTES;
  return {
    tool: "codex",
    id: sessionId,
    reference: sessionId,
    sessionId,
    subagent,
    agent,
    revision,
    bytes,
    canResume: true,
  };
}

export function testRecord(line: number, data: unknown): HistoryArchiveRecord {
  const span = {line, byteOffset: (line - 1) * LINE_BYTES, byteEnd: line * LINE_BYTES};
  return {
    id: `line-${line}`,
    kind: "message",
    speaker: "unknown",
    authority: "historical-data",
    data,
    provenance: {sourceId: "source", revision: "1", tool: "codex", sessionId: "session", ...span},
    notices: [],
  };
}

/** An in-memory history archive of Codex sessions with two records per page. Queued errors are returned first. */
export function fakeArchive(files: readonly FakeSessionFile[]) {
  const errors: Record<"list" | "read", HistoryArchiveFailure["code"][]> = {list: [], read: []};
  const failure = (code: HistoryArchiveFailure["code"], details?: object) =>
    ({ok: false, error: {code, message: "", ...details}}) as const;

  const bridge: HistoryArchiveBridge = {
    discoverProjects: async () => discovery(testCheckout()),

    async listProjectHistoryArchive() {
      const code = errors.list.shift();
      if (code) return failure(code);
      const sources = files.map(testSource);
      return {
        ok: true,
        value: {
          version: 1,
          sources,
          issues: [],
          nextCursor: null,
          scanned: 0,
          coverage: "project-scoped-jsonl",
        },
      };
    },

    async readProjectHistoryArchive(_, {source, cursor, resume}) {
      const code = errors.read.shift();
      if (code) return failure(code);
      const lines = files.find(({sessionId}) => sessionId === source)?.lines ?? [];
      const start = cursor ? Number.parseInt(cursor, 10) : (resume?.byteOffset ?? 0) / LINE_BYTES;
      if (lines[start] === UNFINISHED_LINE) return failure("INCOMPLETE_RECORD");
      if (lines[start] === MALFORMED_LINE && !cursor?.endsWith("skip"))
        return failure(
          "MALFORMED_RECORD",
          resume ? {} : {byteOffset: start * LINE_BYTES, recoveryCursor: `${start}skip`},
        );

      const end = Math.min(lines.length, start + (typeof lines[start + 1] === "symbol" ? 1 : 2));
      const records = lines
        .slice(start, end)
        .map((data, index) => testRecord(start + index + 1, data === MALFORMED_LINE ? "skipped" : data));
      const complete = end >= lines.length;
      const page = {
        version: 1,
        sourceId: source,
        revision: "",
        bytesRead: 0,
        fullyRepresented: true,
        coverage: "saved-jsonl-data",
      } as const;
      return {ok: true, value: {...page, records, complete, nextCursor: complete ? null : String(end)}};
    },
  };
  return {bridge, errors};
}
