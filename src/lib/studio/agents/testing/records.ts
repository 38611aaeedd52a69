import type {ToolCall} from "#shared/service/records.ts";
import {testToolCall} from "#src/testing/records.ts";
import type {SubagentRecord} from "../subagent-records.ts";

export const testSubagent = (id: string, overrides: Partial<SubagentRecord> = {}): SubagentRecord => ({
  id,
  parentId: null,
  name: id,
  status: "complete",
  ...overrides,
});

export const RUN_START = Date.UTC(2026, 0, 1);

/** The ISO time that many seconds into a run. */
export const atSecond = (seconds: number): string => new Date(RUN_START + seconds * 1000).toISOString();

/** A call titled with its id. Without an `end` it is still running. */
export function timedCall(
  id: string,
  start: number,
  end?: number,
  overrides: Partial<ToolCall> = {},
): ToolCall {
  const timing = end === undefined ? {status: "running"} : {completedAt: atSecond(end)};
  return testToolCall({id, name: "step", title: id, startedAt: atSecond(start), ...timing, ...overrides});
}
