import type {RoomConnection} from "../room/room-stores.ts";

const TYPING_TIMEOUT_MS = 2200;

/** Returns a setter for this member's awareness field `typing`, which resets itself after a pause. */
export function createTypingMark({status}: Pick<RoomConnection, "status">): (isTyping: boolean) => void {
  let timer: ReturnType<typeof setTimeout> | undefined;

  return function setTyping(isTyping) {
    clearTimeout(timer);
    if (isTyping) timer = setTimeout(() => setTyping(false), TYPING_TIMEOUT_MS);
    const awareness = status.get().provider?.awareness;
    // Every write is broadcast, even of an unchanged value.
    if (Boolean(awareness?.getLocalState()?.typing) !== isTyping)
      awareness?.setLocalStateField("typing", isTyping);
  };
}
