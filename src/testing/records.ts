import type {Message, Room, RunProgress} from "#shared/service/records.ts";

export function testMessage(change: Partial<Message> = {}): Message {
  return {
    id: "m",
    threadId: "t",
    role: "assistant",
    content: "",
    createdAt: "2026-01-01T12:00:00.000Z",
    status: "streaming",
    ...change,
  };
}

export function testRoom(change: Partial<Room> = {}): Room {
  return {id: "r", name: "Room", revision: 1, threads: [], messages: [], activeRuns: [], ...change};
}

export function testOrder(sequence: number, change: Partial<RunProgress> = {}): RunProgress {
  return {runId: "m", generation: "g1", incarnation: "i1", sequence, ...change};
}
