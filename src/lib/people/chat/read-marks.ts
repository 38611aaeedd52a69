import {channelKey, type HumanChatChannelRef} from "./chat-records.ts";

const READ_DELAY_MS = 180;

export interface ReadPosition {
  readonly channel: HumanChatChannelRef;
  readonly through: number;
}

export interface ReadMarksOptions {
  /** The last message that the user can see right now, if any. */
  readonly position: () => ReadPosition | null;
  /** Resolves with the sequence that the service recorded. */
  readonly save: (position: ReadPosition) => Promise<number>;
  readonly onSettled: (saved: boolean) => void;
}

/**
 * Debounces read marks, with one request in flight per channel. A failed mark is retried only after the position
 * has changed, for example when the user returns to the window.
 */
export function createReadMarks({position, save, onSettled}: ReadMarksOptions) {
  const knownRead = new Map<string, number>();
  const readsInFlight = new Set<string>();
  let scheduled = "";
  let timer: ReturnType<typeof setTimeout> | undefined;

  function acknowledge(channel: HumanChatChannelRef, sequence: number): void {
    const key = channelKey(channel);
    knownRead.set(key, Math.max(knownRead.get(key) ?? 0, sequence));
  }

  async function send(mark: ReadPosition): Promise<void> {
    const key = channelKey(mark.channel);
    const sent = scheduled;
    readsInFlight.add(key);
    const recorded = await save(mark).catch(() => null);
    readsInFlight.delete(key);
    if (recorded !== null) acknowledge(mark.channel, recorded);
    // A position that was reached meanwhile has been waiting for this request.
    if (scheduled !== sent) cancel();
    onSettled(recorded !== null);
    update();
  }

  function cancel(): void {
    clearTimeout(timer);
    scheduled = "";
  }

  /** Call whenever `position` may have changed. */
  function update(): void {
    const mark = position();
    const key = mark ? channelKey(mark.channel) : "";
    if (!mark || mark.through <= (knownRead.get(key) ?? 0)) {
      cancel();
      return;
    }
    const next = `${key}:${mark.through}`;
    if (next === scheduled) return;
    cancel();
    scheduled = next;
    if (!readsInFlight.has(key)) timer = setTimeout(() => void send(mark), READ_DELAY_MS);
  }

  return {acknowledge, update};
}
