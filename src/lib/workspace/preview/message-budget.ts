/** The time that a message takes. */
const MESSAGE_MS = 1;
const BURST_MS = 500;
/** The share of the window's time that messages may take for long. */
const SHARE = 0.2;

/** A leaky bucket for the time that a frame's messages cost the window. */
export function createMessageBudget() {
  let level = 0;
  let updatedAt = performance.now();

  return {
    /** Call for each message. Returns false once the budget is used up. */
    spend(): boolean {
      const now = performance.now();
      level = Math.max(0, level - (now - updatedAt) * SHARE) + MESSAGE_MS;
      updatedAt = now;
      return level < BURST_MS;
    },
  };
}
