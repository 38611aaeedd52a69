import {join} from "node:path";
import type {HistoryArchiveErrorCode} from "#shared/bridge/transcripts.ts";
import {isSessionFolderOf, UUID} from "../tool-folders.ts";
import {archiveError, refuse} from "./archive-errors.ts";
import {directoryStamp, type FolderNames, safePath} from "./archive-files.ts";
import {AGENT_FILE, type TranscriptPlaces, WORKFLOW_ID} from "./archive-identity.ts";
import type {HistoryArchiveListFrame} from "./archive-tokens.ts";
import type {FolderMemory} from "./folder-memory.ts";

type EntryKind = "folder" | "transcript";
/** Whether a name is one that the tool gives to entries at a certain depth. */
type EntryRule = readonly [kind: EntryKind, admits: (name: string, checkout: string) => boolean];

const matches = (pattern: RegExp) => (name: string) => pattern.test(name);
const isSessionFile = (name: string) => name.endsWith(".jsonl") && UUID.test(name.slice(0, -6));

/** Where the tools keep transcripts, by the depth below their root. */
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

/** What an entry is to the walk; none for a name that no tool gives at that place. */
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

/** The folders that one page looks into, each read once. */
export function createPageFolders(roots: TranscriptPlaces["roots"], readFolder: FolderMemory) {
  const opened = new Map<string, OpenFolder>();

  const open = (path: string, frame: HistoryArchiveListFrame): OpenFolder | undefined => {
    const known = opened.get(path);
    if (known !== undefined) return known;
    const {tool, depth, stamp, after} = frame;
    const found = readFolder(path, stamp, tool === "claude-code" && depth === 1 ? sessionsFirst : undefined);
    if (found === undefined) return undefined;
    const next = after === undefined ? 0 : found.names.indexOf(after) + 1;
    if (after !== undefined && next === 0) refuse("SOURCE_CHANGED");
    const folder = {...found, next};
    opened.set(path, folder);
    return folder;
  };

  return {
    /** The entry behind the one that the frame took last. A folder that changed since an earlier page ends the page. */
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
    /** Refuses the page when one of its folders is no longer as it was read. */
    verify(): void {
      for (const [path, {stamp}] of opened)
        if (directoryStamp(safePath(path, "folder")) !== stamp) refuse("SOURCE_CHANGED");
    },
  };
}

/** Sessions come before the folders of their agents, however many there are. */
function sessionsFirst(names: readonly string[]): readonly string[] {
  const isSession = (name: string) => name.endsWith(".jsonl");
  return [...names.filter(isSession), ...names.filter(name => !isSession(name))];
}
