import type {DictationStatus} from "./bridge/device.ts";

/** What the dictation helper writes to stdout, one JSON object per line. */
export type DictationHelperLine =
  | ({readonly type: "status"} & DictationStatus)
  | {readonly type: "state"; readonly state: "starting" | "listening" | "stopping" | "cancelled"}
  | {readonly type: "interim" | "final"; readonly text: string}
  | {readonly type: "error"; readonly message: string};

/** What the shell writes to the helper's stdin, one JSON object per line. */
export interface DictationHelperCommand {
  readonly command: "stop" | "cancel";
}

/** The shell and the helper each enforce it, so that the microphone closes even if one of them hangs. */
export const MAX_DICTATION_MS = 60_000;
