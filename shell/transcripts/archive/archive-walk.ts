import {join} from "node:path";
import type {HistoryArchiveErrorCode} from "#shared/bridge/transcripts.ts";
import {UUID} from "#shared/service/ids.ts";
import {isSessionFolderOf} from "#shell/local-projects/tool-folders.ts";
import {archiveError, refuseArchive} from "./archive-errors.ts";
import {directoryStamp, type FolderNames, safePath} from "./archive-files.ts";
import {AGENT_FILE, type TranscriptLocations, WORKFLOW_ID} from "./archive-identity.ts";
import type {HistoryArchiveListFrame} from "./archive-tokens.ts";
import type {FolderCache} from "./folder-cache.ts";

type EntryKind = "folder" | "transcript";
/** An entry kind, and a test for the names that the tool gives such entries. */
type EntryRule = readonly [kind: EntryKind, admits: (name: string, checkout: string) => boolean];

const matches = (pattern: RegExp) => (name: string) => pattern.test(name);
const isSessionFile = (name: string) => name.endsWith(".jsonl") && UUID.test(name.slice(0, -6));

/** Each tool's directory layout, indexed by depth below its root. */
const LAYOUT: Readonly<Record<HistoryArchiveListFrame["tool"], readonly (readonly EntryRule[])[]>> = {
  // year / month / day / session
  codex: [
    [["folder", matches(/^\d{4}$/)]],
    [["folder", matches(/^\d{2}$/)]],
    [["folder", matches(/^\d{2}$/)]],
    [["transcript", matches(/^rollout-.*[\da-f-]{36}\.jsonl$/is)]],
  ],
  // checkout / session, and beside it session / subagents / agent, or … / workflows / run / agent
  "claude-code": [
    [["folder", (name, checkout) => isSessionFolderOf(checkout, name)]],
    [
      ["transcript", isSessionFile],
      ["folder", matches(UUID)],
    ],
    [["folder", name => name === "subagents"]],
    [
      ["transcript", matches(AGENT_FILE)],
      ["folder", name => name === "workflows"],
    ],
    [["folder", matches(WORKFLOW_ID)]],
    [["transcript", matches(AGENT_FILE)]],
  ],
};

/** Classifies a directory entry; returns undefined for a name that does not fit the layout. */
export function entryKind(
  {tool, depth}: HistoryArchiveListFrame,
  name: string,
  checkout: string,
): EntryKind | undefined {
  return LAYOUT[tool][depth]?.find(([, admits]) => admits(name, checkout))?.[0];
}

interface OpenFolder extends FolderNames {
  next: number;
}

type NextEntry =
  {readonly name: string; readonly stamp: string} | {readonly issue: HistoryArchiveErrorCode} | "end";

/** Reads each folder at most once per page. */
export function createPageFolders(roots: TranscriptLocations["roots"], readFolder: FolderCache) {
  const opened = new Map<string, OpenFolder>();

  const open = (path: string, frame: HistoryArchiveListFrame): OpenFolder | undefined => {
    const known = opened.get(path);
    if (known !== undefined) return known;
    const {tool, depth, stamp, after} = frame;
    const found = readFolder(path, stamp, tool === "claude-code" && depth === 1 ? sessionsFirst : undefined);
    if (found === undefined) return undefined;
    const next = after === undefined ? 0 : found.names.indexOf(after) + 1;
    if (after !== undefined && next === 0) refuseArchive("SOURCE_CHANGED");
    const folder = {...found, next};
    opened.set(path, folder);
    return folder;
  };

  return {
    /** Returns the entry after the frame's last one. Throws if the folder changed since an earlier page. */
    nextEntry(frame: HistoryArchiveListFrame): NextEntry {
      try {
        const folder = open(join(roots[frame.tool], frame.relative), frame);
        const name = folder?.names[folder.next++];
        return folder === undefined || name === undefined ? "end" : {name, stamp: folder.stamp};
      } catch (error) {
        const {code} = archiveError(error);
        if (code === "SOURCE_CHANGED") throw error;
        return {issue: code};
      }
    },
    /** Throws if any folder changed after this page read it. */
    verify(): void {
      for (const [path, {stamp}] of opened)
        if (directoryStamp(safePath(path, "folder")) !== stamp) refuseArchive("SOURCE_CHANGED");
    },
  };
}

/** Orders session files before their sub-agent folders. */
function sessionsFirst(names: readonly string[]): readonly string[] {
  const isSession = (name: string) => name.endsWith(".jsonl");
  return [...names.filter(isSession), ...names.filter(name => !isSession(name))];
}
