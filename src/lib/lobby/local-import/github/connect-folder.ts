import type {ShellBridge} from "#src/lib/bridge.ts";

const CONNECT_FAILED = "Could not connect this folder to GitHub sync. Try again.";

export type FolderConnectResult =
  | {readonly ok: true; readonly warning: string | null; readonly note: string | null}
  | {readonly ok: false; readonly message: string; readonly retryable: boolean; readonly cancelled?: true};

/** Connects a folder to its project's Git sync. Never rejects. */
export async function connectFolder(
  bridge: ShellBridge,
  checkoutId: string,
  roomId: string,
): Promise<FolderConnectResult> {
  const outcome = await bridge.connectTobbleProject?.(checkoutId, roomId).catch(() => undefined);
  if (outcome?.ok)
    return {ok: true, warning: outcome.value.warning || null, note: outcome.value.note || null};
  const message = outcome?.error.message || CONNECT_FAILED;
  if (outcome?.error.code === "CANCELLED") return {ok: false, message, retryable: true, cancelled: true};
  return {ok: false, message, retryable: outcome?.error.retryable !== false};
}

/** The lines that a connect adds to the import notice. */
export function connectNoticeLines(
  result: FolderConnectResult | undefined,
  retryHint = true,
  imported = true,
): string[] {
  if (result?.ok) return [result.warning, result.note].filter(line => line !== null);
  if (!result || result.cancelled) return [];
  const {message, retryable} = result;
  if (!imported) return [`Couldn't connect this folder to GitHub: ${message}`];
  return retryable && retryHint
    ? [`Imported. Couldn't connect to GitHub (${message.replace(/\.$/, "")}). Choose Connect to try again.`]
    : [`Imported. Couldn't connect to GitHub: ${message}`];
}
