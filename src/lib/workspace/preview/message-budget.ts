/** The time that a message takes before it is read. */
const MESSAGE_MS = 1;
const BURST_MS = 500;
/** The share of the window's time that messages may take for long. */
const SHARE = 0.2;

/** A leaky bucket for the time that a frame's messages cost the window. */
export function createMessageBudget() {
  let level = 0;
  let updatedAt = performance.now();

  return {
    /** Call for each message, with the time that reading it took. Returns false once the budget is used up. */
    spend(readingMs: number): boolean {
      const now = performance.now();
      level = Math.max(0, level - (now - updatedAt) * SHARE) + MESSAGE_MS + readingMs;
      updatedAt = now;
      return level < BURST_MS;
    },
  };
}

/** Whether a message comes from the frame or from one that its page has embedded, and may have removed since. */
export function isFromFrame(source: MessageEventSource | null, frame: Window | null): boolean {
  // The window of a removed frame. Nothing else here sends such messages.
  if (!source) return true;
  let sender = "parent" in source ? source : null;
  while (sender && sender !== frame) sender = sender.parent === sender ? null : sender.parent;
  return sender !== null;
}
