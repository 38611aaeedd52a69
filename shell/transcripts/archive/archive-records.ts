import {join} from "node:path";
import {isSha256} from "#shared/bytes/digests.ts";
import {isWholeNumber} from "#shared/service/fields.ts";
import {runWithTimeLimit} from "#shell/threads/time-limit.ts";
import {isRow} from "../json-rows.ts";
import {
  archiveError,
  HISTORY_ARCHIVE_LIMITS,
  ProjectHistoryArchiveError,
  refuseArchive,
} from "./archive-errors.ts";
import {withFile} from "./archive-files.ts";
import {createLineReader} from "./archive-lines.ts";
import {isPlainRelativePath} from "./archive-scope.ts";
import type {ArchiveScope} from "./archive-sources.ts";
import {decode, type ReadCursor, type SourceReference} from "./archive-tokens.ts";
import type {FragmentCache} from "./fragment-cache.ts";
import {
  appendRecords,
  checkEarlierLines,
  type PageState,
  type RecordPageText,
  skipLine,
} from "./record-page.ts";

const DEFAULT_RECORDS = 64;

export interface ReadRequest {
  readonly source?: unknown;
  readonly cursor?: unknown;
  readonly limit?: unknown;
  readonly resume?: unknown;
}

/** A prefetched page. */
export interface PreparedPage {
  readonly request: ReadRequest;
  readonly page: RecordPageText;
}

/** Returns the page at the cursor. A prefetched page is reused only after the same request and file revision checks. */
export function readRecords(
  archive: ArchiveScope,
  request: ReadRequest,
  cache: FragmentCache,
  prepared?: PreparedPage,
): RecordPageText {
  const source = openSource(archive, request.source);
  const {limit = DEFAULT_RECORDS} = request;
  if (!isWholeNumber(limit, 1, HISTORY_ARCHIVE_LIMITS.recordsPerPage)) refuseArchive("INVALID_REQUEST");
  const cursor = openCursor(archive, source, request);
  try {
    return withFile(
      join(archive.roots[source.tool], source.relative),
      source.revision,
      (descriptor, {size}) => {
        const isPrepared =
          prepared?.request.cursor === request.cursor && prepared?.request.limit === request.limit;
        if (prepared && isPrepared) return prepared.page;
        const lineAt = createLineReader(descriptor, size);
        const reading: PageState = {
          archive,
          source,
          descriptor,
          size,
          lineAt,
          inside: new Map(),
          cursor,
          bytesRead: 0,
        };
        const earlier = checkEarlierLines(reading);
        if (earlier !== undefined) return earlier;
        if (reading.cursor.skipRecord) return skipLine(reading);
        return runWithTimeLimit(HISTORY_ARCHIVE_LIMITS.pageMs, () => appendRecords(reading, limit, cache));
      },
    );
  } catch (error) {
    const failure = archiveError(error);
    throw new ProjectHistoryArchiveError(failure.code, {...failure, sourceId: source.id});
  }
}

function openSource(archive: ArchiveScope, reference: unknown): SourceReference {
  const source = decode(reference, "source", archive);
  const isWhole =
    Object.hasOwn(archive.roots, source.tool) &&
    isPlainRelativePath(source.relative) &&
    isSha256(source.id) &&
    isSha256(source.revision);
  return isWhole ? source : refuseArchive("INVALID_CURSOR");
}

function openCursor(
  archive: ArchiveScope,
  source: SourceReference,
  {cursor, resume}: ReadRequest,
): ReadCursor {
  const {scope, expires, id: sourceId, revision, bytes} = source;
  const start: ReadCursor = {
    version: 1,
    kind: "read",
    scope,
    expires,
    sourceId,
    revision,
    offset: 0,
    line: 1,
  };
  if (resume !== undefined) {
    if (cursor !== undefined || !isRow(resume) || Object.keys(resume).length !== 2)
      refuseArchive("INVALID_REQUEST");
    const {byteOffset: resumeUntil, fragmentOffset: resumeFragment} = resume;
    const lastFragment = resumeUntil === bytes ? 0 : Number.MAX_SAFE_INTEGER;
    if (!isWholeNumber(resumeUntil, 0, bytes) || !isWholeNumber(resumeFragment, 0, lastFragment))
      refuseArchive("INVALID_REQUEST");
    return {...start, resumeUntil, resumeFragment};
  }
  if (cursor === undefined) return start;
  const opened = decode(cursor, "read", archive);
  const fits =
    opened.sourceId === sourceId &&
    opened.revision === revision &&
    isWholeNumber(opened.offset, 0, bytes) &&
    isWholeNumber(opened.line, 1);
  return fits ? opened : refuseArchive("INVALID_CURSOR");
}
