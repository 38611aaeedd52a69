import {TRANSPORT_PREFIX} from "#shared/bridge/contract.ts";
import {CONNECTION_LOST} from "./api-error.ts";

const ACTION_FAILED = "That didn’t work. Please try again.";
const SERVICE_UNAVAILABLE =
  "Your account server is unavailable. Your details are still here; try again in a moment.";

/** The message of a failed service or bridge call, without Electron's IPC prefix; `fallback` if it has none. */
export function errorText(error: unknown, fallback: string = ACTION_FAILED): string {
  const message = error instanceof Error ? error.message : "";
  return message.replace(TRANSPORT_PREFIX, "").trim() || fallback;
}

/** `errorText` for account forms, which explain a lost connection instead of showing "Failed to fetch". */
export function accountErrorText(error: unknown): string {
  const text = errorText(error);
  return text === CONNECTION_LOST ? SERVICE_UNAVAILABLE : text;
}
