import type {HistoryArchiveSourcePage} from "#shared/bridge/transcripts.ts";
import {safePath} from "./archive-files.ts";
import {type PreparedPage, type ReadRequest, readRecords} from "./archive-records.ts";
import {type ArchiveScope, type ListRequest, listSources} from "./archive-sources.ts";
import {createFolderCache} from "./folder-cache.ts";
import {createFragmentCache} from "./fragment-cache.ts";
import type {RecordPageText} from "./record-page.ts";

/** Builds archive pages synchronously, so it must run in a worker thread. */
export interface ArchiveWork {
  listSources(archive: ArchiveScope, request: ListRequest): HistoryArchiveSourcePage;
  readRecords(archive: ArchiveScope, request: ReadRequest): RecordPageText;
}

export function createArchiveWork(): ArchiveWork {
  const readFolder = createFolderCache();
  const fragments = createFragmentCache();
  let prepared: PreparedPage | undefined;
  let preparation: NodeJS.Immediate | undefined;

  /** Prefetches the next page while the caller processes the current one. */
  const prepare = (archive: ArchiveScope, request: ReadRequest) => {
    preparation = setImmediate(() => {
      try {
        prepared = {request, page: readRecords(archive, request, fragments)};
      } catch {
        // The real request for that page will hit the same error and report it.
      }
    });
  };

  return {
    listSources(archive, request) {
      safePath(archive.checkout, "folder");
      return listSources(archive, request, readFolder);
    },
    readRecords(archive, request) {
      clearImmediate(preparation);
      safePath(archive.checkout, "folder");
      const ready = prepared;
      prepared = undefined;
      const page = readRecords(archive, request, fragments, ready);
      const {source, limit} = request;
      if (page.nextCursor !== null) prepare(archive, {source, limit, cursor: page.nextCursor});
      return page;
    },
  };
}
