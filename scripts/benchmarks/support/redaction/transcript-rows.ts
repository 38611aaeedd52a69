import {createHash} from "node:crypto";
import type {Random} from "#scripts/fuzz/support/random.ts";

const hex = (random: Random, length: number) =>
  createHash("sha256")
    .update(String(random.number(2 ** 31)))
    .digest("hex")
    .slice(0, length);
const uuid = (random: Random) => hex(random, 32).replace(/(.{8})(.{4})(.{4})(.{4})(.{12})/, "$1-$2-$3-$4-$5");
const id = (random: Random, prefix: string) =>
  prefix + Buffer.from(hex(random, 36), "hex").toString("base64").replaceAll(/[+/]/g, "x");

const claudeRow = (random: Random, type: "user" | "assistant", content: readonly object[]) => ({
  parentUuid: uuid(random),
  isSidechain: false,
  userType: "external",
  cwd: "/home/ada/projects/engine",
  sessionId: uuid(random),
  version: "2.0.14",
  gitBranch: "main",
  type,
  message: {role: type, id: id(random, "msg_"), content},
  requestId: id(random, "req_"),
  uuid: uuid(random),
  timestamp: "2026-03-01T12:00:00.000Z",
});

const codexRow = (payload: object) => ({
  timestamp: "2026-03-01T12:00:00.000Z",
  type: "response_item",
  payload,
});

/** Returns a saved row of Claude Code or Codex in which a user, an agent or a tool wrote the text. */
export function rowWithText(random: Random, text: unknown): object {
  const callId = id(random, "call_");
  return random.pick([
    () => claudeRow(random, "user", [{type: "text", text}]),
    () =>
      claudeRow(random, "user", [{type: "tool_result", tool_use_id: id(random, "toolu_"), content: text}]),
    () => codexRow({type: "message", role: "assistant", content: [{type: "output_text", text}]}),
    () =>
      codexRow({
        type: "function_call_output",
        call_id: callId,
        output: JSON.stringify({output: text, metadata: {exit_code: 0, duration_seconds: 0.4}}),
      }),
  ])();
}

/** Returns a saved row in which an agent calls a tool: with an object in Claude Code, with JSON text in Codex. */
export function rowWithToolCall(random: Random, input: unknown): object {
  return random.oneIn(2)
    ? claudeRow(random, "assistant", [{type: "tool_use", id: id(random, "toolu_"), name: "tool", input}])
    : codexRow({
        type: "function_call",
        name: "tool",
        call_id: id(random, "call_"),
        arguments: JSON.stringify(input),
      });
}
