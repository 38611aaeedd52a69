import type {
  HistoryArchiveIssue,
  HistoryArchiveSource,
  HistoryArchiveSourcePage,
} from "#shared/bridge/transcripts.ts";
import {isWholeNumber} from "#shared/service/fields.ts";
import {archiveError, HISTORY_ARCHIVE_LIMITS, refuseArchive} from "./archive-errors.ts";
import {createPageMemo, identify, type TranscriptLocations} from "./archive-identity.ts";
import {decode, type ListCursor, sign, type TokenScope} from "./archive-tokens.ts";
import {createPageFolders, entryKind} from "./archive-walk.ts";
import type {FolderCache} from "./folder-cache.ts";
import type {IdentifiedSource} from "./identified-source.ts";

const DEFAULT_SOURCES = 16;

/** The context of a page request: transcript locations and the token scope. */
export type ArchiveScope = TranscriptLocations & TokenScope;

export interface ListRequest {
  readonly cursor?: unknown;
  readonly limit?: unknown;
}

/** Lists one page of a checkout's transcripts. The cursor carries the state of the walk. */
export function listSources(
  archive: ArchiveScope,
  {cursor, limit = DEFAULT_SOURCES}: ListRequest,
  readFolder: FolderCache,
): HistoryArchiveSourcePage {
  if (!isWholeNumber(limit, 1, HISTORY_ARCHIVE_LIMITS.sourcesPerPage)) refuseArchive("INVALID_REQUEST");
  const pass = cursor === undefined ? newPass(archive) : decode(cursor, "list", archive);
  const stack = [...pass.stack];
  const folders = createPageFolders(archive.roots, readFolder);
  const memo = createPageMemo();
  const sources: HistoryArchiveSource[] = [];
  const issues: HistoryArchiveIssue[] = [];
  let scanned = 0;
  let charged = 0;
  const isFull = () =>
    sources.length >= limit ||
    scanned >= HISTORY_ARCHIVE_LIMITS.scannedPerPage ||
    charged + memo.cost >= HISTORY_ARCHIVE_LIMITS.pageBytes;

  while (!isFull()) {
    const frame = stack.pop();
    if (frame === undefined) break;
    const {tool} = frame;
    const entry = folders.nextEntry(frame);
    if (entry === "end") continue;
    scanned++;
    if ("issue" in entry) {
      issues.push({tool, code: entry.issue});
      continue;
    }
    const {name, stamp} = entry;
    stack.push({...frame, stamp, after: name});
    const relative = frame.relative === "" ? name : `${frame.relative}/${name}`;
    const kind = entryKind(frame, name, archive.checkout);
    if (kind === "folder") stack.push({tool, relative, depth: frame.depth + 1});
    if (kind !== "transcript") continue;
    charged += HISTORY_ARCHIVE_LIMITS.metadataBytes;
    try {
      const source = identify(tool, relative, archive, memo);
      if (source !== null) sources.push(listed(source, pass, archive.key));
    } catch (error) {
      issues.push({tool, code: archiveError(error).code});
    }
  }
  folders.verify();
  return {
    version: 1,
    sources,
    issues,
    nextCursor: stack.length > 0 ? sign({...pass, stack}, archive.key) : null,
    scanned,
    coverage: "project-scoped-jsonl",
  };
}

function newPass({scope, now}: ArchiveScope): ListCursor {
  return {
    version: 1,
    kind: "list",
    scope,
    expires: now + HISTORY_ARCHIVE_LIMITS.cursorLifetimeMs,
    stack: [
      {tool: "claude-code", relative: "", depth: 0},
      {tool: "codex", relative: "", depth: 0},
    ],
  };
}

/** Builds a source's list entry. Its signed reference carries the path and everything a read relies on. */
function listed(
  {agent, relative, parentAdmitted, ...source}: IdentifiedSource,
  {scope, expires}: ListCursor,
  key: Uint8Array,
): HistoryArchiveSource {
  const {parentSessionId: parent, ownHistoryStartLine: end} = agent ?? {};
  const inherited = parent !== undefined && end !== undefined ? {parent, end} : undefined;
  const reference = sign(
    {version: 1, kind: "source", scope, expires, ...source, relative, parentAdmitted, inherited},
    key,
  );
  return {...source, ...(agent && {agent}), reference, canResume: true};
}
