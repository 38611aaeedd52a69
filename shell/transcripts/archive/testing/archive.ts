import type {HistoryArchiveReadOptions, HistoryArchiveSource} from "#shared/bridge/transcripts.ts";
import type {WorkThread} from "#shell/threads/work-thread.ts";
import type {AgentHome} from "#shell/transcripts/testing/sessions.ts";
import {
  type ArchiveReaderOptions,
  createProjectHistoryArchiveReader,
  type ProjectHistoryArchiveReader,
} from "../archive-reader.ts";
import {type ArchiveWork, createArchiveWork} from "../archive-work.ts";

export const CHECKOUT = "checkout-1";

/** Runs the archive's work in the test's own thread. */
export function inThisThread(work: ArchiveWork = createArchiveWork()): Pick<WorkThread<ArchiveWork>, "call"> {
  return {call: async (name, ...input) => Reflect.apply(work[name], undefined, input)};
}

export const openArchive = (agents: AgentHome, options: Partial<ArchiveReaderOptions> = {}) =>
  createProjectHistoryArchiveReader({
    discovery: agents.discovery,
    thread: inThisThread(),
    codexHome: `${agents.home}/.codex`,
    claudeConfigDir: `${agents.home}/.claude`,
    ...options,
  });

/** Collects every page of a listing. */
export async function listAll(archive: ProjectHistoryArchiveReader, limit?: number) {
  const pages = await Array.fromAsync(pagesOf(cursor => archive.list(CHECKOUT, {cursor, limit})));
  return {
    pages,
    sources: pages.flatMap(({sources}) => sources),
    issues: pages.flatMap(({issues}) => issues),
  };
}

/** Collects every page of a read. */
export async function readAll(
  archive: ProjectHistoryArchiveReader,
  {reference: source}: HistoryArchiveSource,
  {limit, resume}: Omit<HistoryArchiveReadOptions, "source" | "cursor"> = {},
) {
  const pages = await Array.fromAsync(
    pagesOf(cursor =>
      archive.read(CHECKOUT, cursor === undefined ? {source, limit, resume} : {source, limit, cursor}),
    ),
  );
  return {pages, records: pages.flatMap(({records}) => records)};
}

async function* pagesOf<Page extends {readonly nextCursor: string | null}>(
  read: (cursor: string | undefined) => Promise<Page>,
): AsyncGenerator<Page> {
  let cursor: string | undefined;
  do {
    const page = await read(cursor);
    yield page;
    cursor = page.nextCursor ?? undefined;
  } while (cursor);
}
