import {useMemo, useState} from "react";
import type {HumanChatMessage} from "#src/lib/people/chat/chat-records.ts";

/** Fills a tall window. The start moves by as many at once, because removing the first row restyles all others. */
const CHUNK = 50;

/**
 * The end of a conversation, which grows without limit while the window is open. Its start moves on with new messages
 * while `following`; otherwise it stays where it is, so that nothing moves under the reader.
 */
export function useRecentMessages(messages: readonly HumanChatMessage[], following: boolean) {
  const [start, setStart] = useState(Number.NEGATIVE_INFINITY);
  const [newest, setNewest] = useState<HumanChatMessage>();
  const startOf = (count: number) => messages.at(-count)?.sequence ?? Number.NEGATIVE_INFINITY;
  if (newest !== messages.at(-1)) {
    setNewest(messages.at(-1));
    if (following) setStart(startOf(CHUNK + (messages.length % CHUNK)));
  }

  const recent = useMemo(() => messages.filter(({sequence}) => sequence >= start), [messages, start]);
  return {
    recent,
    hasHidden: recent.length < messages.length,
    /** Adds earlier messages, including those that are still to be loaded. */
    showEarlier: (): void => setStart(startOf(recent.length + CHUNK)),
  };
}
