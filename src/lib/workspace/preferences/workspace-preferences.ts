import * as z from "zod/mini";
import {lenient} from "#shared/service/lenient.ts";
import {patchPreferences, readPreferences} from "#src/lib/storage/preference-records.ts";
import {
  MAX_THREAD_ID_LENGTH,
  parseReadingPositions,
  type ReadingPosition,
  withReadingPosition,
} from "./reading-positions.ts";

const AREA = "workspace";

const flag = lenient(z.boolean());

const workspacePreferencesSchema = z.object({
  sidebar: flag,
  /** The sidebar's Files section. */
  filesVisible: flag,
  /** The browser pane beside the conversation. */
  projectOpen: flag,
  archivedExpanded: flag,
  /** Only counts together with `projectOpen`. */
  knowledgeOpen: flag,
  pane: lenient(z.enum(["code", "preview"])),
  /** The pane that fills a narrow window. Only counts together with `projectOpen`. */
  mobilePane: lenient(z.enum(["chat", "work"])),
  threadId: lenient(z.string().check(z.maxLength(MAX_THREAD_ID_LENGTH))),
  filePath: lenient(z.string().check(z.minLength(1), z.maxLength(1024))),
  readingPositions: lenient(z.pipe(z.record(z.string(), z.unknown()), z.transform(parseReadingPositions))),
});

/** How an account left a project's workspace on this device. */
export type WorkspacePreferences = Readonly<Partial<z.infer<typeof workspacePreferencesSchema>>>;

/** Invalid fields are dropped one by one. */
export function readWorkspacePreferences(accountId: string, projectId: string): WorkspacePreferences {
  return z.parse(workspacePreferencesSchema, readPreferences(accountId, AREA, projectId));
}

export function saveWorkspacePreferences(
  accountId: string,
  projectId: string,
  patch: WorkspacePreferences,
): void {
  patchPreferences(accountId, AREA, projectId, patch);
}

export function saveReadingPosition(
  accountId: string,
  projectId: string,
  threadId: string,
  position: ReadingPosition,
): void {
  const {readingPositions} = readWorkspacePreferences(accountId, projectId);
  saveWorkspacePreferences(accountId, projectId, {
    readingPositions: withReadingPosition(readingPositions, threadId, position),
  });
}
