const TYPING_TIMEOUT_MS = 2200;

interface LocalAwareness {
  getLocalState(): Readonly<Record<string, unknown>> | null;
  setLocalStateField(field: string, value: unknown): void;
}

/** Returns a setter for this member's awareness field `typing`, which resets itself after a pause. */
export function createTypingMark(
  getAwareness: () => LocalAwareness | null | undefined,
): (isTyping: boolean) => void {
  let timer: ReturnType<typeof setTimeout> | undefined;

  return function setTyping(isTyping) {
    clearTimeout(timer);
    if (isTyping) timer = setTimeout(() => setTyping(false), TYPING_TIMEOUT_MS);
    const awareness = getAwareness();
    // Every write is broadcast, even of an unchanged value.
    if (Boolean(awareness?.getLocalState()?.typing) !== isTyping)
      awareness?.setLocalStateField("typing", isTyping);
  };
}
