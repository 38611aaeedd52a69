import {mkdirSync, mkdtempSync, realpathSync, rmSync, utimesSync, writeFileSync} from "node:fs";
import {tmpdir} from "node:os";
import {dirname, join} from "node:path";
import type {ProjectHistoryResult} from "#shared/bridge/transcripts.ts";
import type {CheckoutLookup} from "#shell/local-projects/checkout-lookup.ts";
import {readHistory} from "../history/history-work.ts";

/** Writes agent session fixtures for one checkout into a temporary home folder. */

export type Row = Readonly<Record<string, unknown>> | string;

export const uuid = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;

const TIME = "2026-03-01T12:00:00.000Z";

export function makeAgentHome(
  home = realpathSync(mkdtempSync(join(tmpdir(), "agent-home-"))),
  checkout = join(home, "work", "engine"),
) {
  mkdirSync(checkout, {recursive: true});
  const claudeProject = join(home, ".claude", "projects", checkout.replace(/[^A-Za-z0-9]/g, "-"));

  const write = (path: string, rows: readonly Row[], defaults: object, mtime?: string): string => {
    mkdirSync(dirname(path), {recursive: true});
    // Strings are written verbatim, with or without a line feed.
    writeFileSync(
      path,
      rows
        .map(row => (typeof row === "string" ? row : `${JSON.stringify({...defaults, ...row})}\n`))
        .join(""),
    );
    if (mtime) utimesSync(path, new Date(mtime), new Date(mtime));
    return path;
  };

  return {
    home,
    checkout,
    claudeProject,
    discovery: onlyCheckout("checkout-1", checkout),
    /** Writes a Claude Code session. Rows get a default session id, working directory and timestamp. */
    claude: (sessionId: string, rows: readonly Row[], mtime?: string) =>
      write(
        join(claudeProject, `${sessionId}.jsonl`),
        rows,
        {sessionId, cwd: checkout, timestamp: TIME},
        mtime,
      ),
    /** Writes a sub-agent's transcript, optionally inside a workflow run. */
    claudeAgent: (sessionId: string, agentId: string, rows: readonly Row[], run?: string) =>
      write(
        join(
          claudeProject,
          sessionId,
          "subagents",
          ...(run === undefined ? [] : ["workflows", run]),
          `agent-${agentId}.jsonl`,
        ),
        rows,
        {sessionId, agentId, cwd: checkout, timestamp: TIME, isSidechain: true},
      ),
    /** Writes a Codex session for a day such as "2026/03/01". `meta` extends its first line. */
    codex: (id: string, rows: readonly Row[], {day = "2026/03/01", meta = {}, mtime = ""} = {}) =>
      write(
        join(home, ".codex", "sessions", day, `rollout-${id}.jsonl`),
        [
          {type: "session_meta", payload: {id, cwd: checkout, timestamp: TIME, source: "cli", ...meta}},
          ...rows,
        ],
        {timestamp: TIME},
        mtime,
      ),
    [Symbol.dispose]: () => rmSync(home, {recursive: true, force: true}),
  };
}

export type AgentHome = ReturnType<typeof makeAgentHome>;

/** Reads the checkout's conversations with the clock set after all fixtures. */
export function readConversations(
  {home, checkout}: AgentHome,
  {deadlineMs = 45_000, now = () => Date.parse("2026-03-02T12:00:00.000Z")} = {},
): ProjectHistoryResult {
  const folders = {codexHome: join(home, ".codex"), claudeConfigDir: join(home, ".claude")};
  return readHistory({checkout, ...folders, startedAt: now(), deadlineMs}, now);
}

/** A fake discovery with a single checkout. */
export function onlyCheckout(id: string, path: string): CheckoutLookup {
  const record = {checkout: {path}};
  return {
    async getCheckout(asked) {
      if (asked !== id) throw new Error("Choose a project from the local project list.");
      return record;
    },
  };
}
