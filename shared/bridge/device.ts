/** A file copied in the file manager. */
export interface ClipboardFile {
  readonly name: string;
  readonly mimeType: string;
  readonly bytes: Uint8Array;
}

/** The session that is granted access to local files. */
export interface LocalFileScope {
  readonly roomId: string;
  readonly threadId: string;
}

export const scopeKey = ({roomId, threadId}: LocalFileScope) => JSON.stringify([roomId, threadId]);

export interface LocalFileSharingState {
  readonly allowed: boolean;
  /** Number of files sent since access was last granted. */
  readonly transferred: number;
  /** The choice survives a restart. */
  readonly persistent: boolean;
}

export interface DictationStatus {
  readonly available: boolean;
  readonly locale: string;
  readonly reason: string | null;
}

export interface DictationRequest {
  readonly requestId: string;
  readonly locale?: string;
}

export type DictationState = "starting" | "listening" | "stopping" | "complete" | "cancelled" | "error";

export interface DictationView {
  readonly id: string;
  readonly revision: number;
  readonly state: DictationState;
  readonly interimText: string;
  readonly finalText: string;
  readonly error: string | null;
}

export type DemoPlayerCommand = "add" | "clear";
