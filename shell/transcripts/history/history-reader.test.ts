/*
 * Checks what reaches a caller from the worker thread: conversations arrive through the IPC
 * handler, and archive errors keep their code and recovery cursor. Both tests read the same
 * session from an agent home that is rebuilt before each test. The first passes no `startThread`,
 * so its read also goes through a thread from `createTranscriptThread`.
 */
import {afterEach, beforeEach, expect, test} from "vitest";
import {createFakeBridge} from "#shell/bridge/testing/fake-bridge.ts";
import {FakePage} from "#shell/windows/testing/fake-windows.ts";
import {createProjectHistoryArchiveReader} from "../archive/archive-reader.ts";
import {listAll, readAll} from "../archive/testing/archive.ts";
import {type AgentHome, makeAgentHome, uuid} from "../testing/sessions.ts";
import {createTranscriptThread} from "../transcript-thread.ts";
import {createProjectHistoryReader, registerProjectHistory} from "./history-reader.ts";

let agents: AgentHome;
beforeEach(() => {
  agents = makeAgentHome();
  // The broken second line separates the two readers: the history read returns the "Hi" thread
  // without a notice, while the archive read rejects with `MALFORMED_RECORD`.
  agents.claude(uuid(1), [{type: "user", message: {content: "Hi"}}, "not json\n"]);
});
afterEach(() => agents[Symbol.dispose]());

const folders = () => ({codexHome: `${agents.home}/.codex`, claudeConfigDir: `${agents.home}/.claude`});

test("returns a checkout's conversations over IPC", async () => {
  const bridge = createFakeBridge();
  const page = new FakePage();
  const reader = createProjectHistoryReader({discovery: agents.discovery, ...folders()});
  registerProjectHistory({
    handlers: bridge.handlers,
    trusted: ({sender}) => Object.is(sender, page),
    reader,
  });
  const invoke = (args: readonly unknown[], from = page) =>
    bridge.invoke(from, "kivo:projects:history", args);
  expect(await invoke(["checkout-1"])).toMatchObject({
    threads: [{title: "Hi"}],
    notices: [],
    truncated: false,
  });
  // The 129-character id is one over `ID_CHARS`. "unknown" passes the handler's own check and is
  // refused by the checkout lookup, whose error must read the same.
  for (const args of [[], [""], [7], ["x".repeat(129)], ["checkout-1", 1], ["unknown"]])
    await expect(invoke(args)).rejects.toThrow("Choose a project from the local project list.");
  await expect(invoke(["checkout-1"], new FakePage())).rejects.toThrow("Untrusted window");
});

test("returns archive pages and errors unchanged from the worker thread", async () => {
  await using thread = createTranscriptThread();
  const archive = createProjectHistoryArchiveReader({discovery: agents.discovery, thread, ...folders()});
  const [source] = (await listAll(archive)).sources;
  if (!source) throw new Error("The session was not listed.");
  await expect(readAll(archive, source)).rejects.toMatchObject({
    name: "ProjectHistoryArchiveError",
    code: "MALFORMED_RECORD",
    message: "A saved JSONL record is invalid. This source was not advanced.",
    sourceId: source.id,
    recoveryCursor: expect.any(String),
  });
});
