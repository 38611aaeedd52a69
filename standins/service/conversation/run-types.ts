import type {ActiveRun, RunProgress} from "#shared/service/records.ts";
import type {Room} from "../projects/rooms.ts";
import type {StoredMessage, Subagent, ToolCall} from "./messages.ts";

/** One step of a run. Tool calls and sub-agents are re-sent in full whenever they change. */
export type RunStep =
  | {readonly text: string}
  | {readonly tool: ToolCall}
  | {readonly agent: Subagent}
  | {readonly stage: string | null; readonly etaMs?: number}
  | {readonly activity: string | null};

/** A delta on a run's stream. */
export interface RunUpdate {
  readonly order: RunProgress;
  readonly text: string;
  readonly toolsChanged: boolean;
}

export interface Run {
  /** Equal to the id of its reply message. */
  readonly id: string;
  readonly room: Room;
  readonly prompt: StoredMessage;
  readonly reply: StoredMessage;
  readonly capability: string;
  readonly order: {-readonly [Field in keyof RunProgress]: RunProgress[Field]};
  readonly steers: StoredMessage[];
  readonly abortController: AbortController;
  readonly listeners: Set<(update: RunUpdate | undefined) => void>;
  state: "queued" | "live" | "finished";
  /** Set after a tool call or sub-agent update, so that the next text gets a content break. */
  startsNewSection: boolean;
  active: {-readonly [Field in keyof ActiveRun]: ActiveRun[Field]};
}

export type Agent = (run: Run) => AsyncGenerator<RunStep, void>;
