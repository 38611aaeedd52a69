import {bridge} from "./bridge.ts";

/** Copies a text: through the shell where there is one, whose windows have no clipboard of their own. */
export async function copy(text: string): Promise<void> {
  const shell = bridge();
  await (shell?.copyText ? shell.copyText(text) : navigator.clipboard.writeText(text));
}
