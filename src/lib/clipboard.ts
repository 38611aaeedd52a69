import {bridge} from "./bridge.ts";

/** Copies text. In Electron it goes through the main process, because the renderer has no clipboard permission. */
export async function copy(text: string): Promise<void> {
  const shell = bridge();
  await (shell?.copyText ? shell.copyText(text) : navigator.clipboard.writeText(text));
}
