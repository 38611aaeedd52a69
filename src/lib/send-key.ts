type SendKeyEvent = Pick<KeyboardEvent, "key" | "shiftKey" | "ctrlKey" | "metaKey" | "isComposing">;

/**
 * Enter without Shift, outside an IME composition. `strict` also requires Ctrl or Cmd: pass `isCoarsePointer()`,
 * because a software keyboard has no Shift+Enter for a new line.
 */
export function isSendKey(event: SendKeyEvent, strict: boolean): boolean {
  if (event.key !== "Enter" || event.shiftKey || event.isComposing) return false;
  return !strict || event.ctrlKey || event.metaKey;
}
