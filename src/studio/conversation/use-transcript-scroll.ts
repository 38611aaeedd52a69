import {type RefObject, useLayoutEffect, useRef} from "react";
import type {Message} from "#shared/service/records.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import type {RestoreTarget} from "#src/lib/studio/state/studio-controller.ts";
import {holdReadingPlace, trackReadingPlace} from "#src/lib/studio/transcript/scrolling/reading-place.ts";
import {moveScroll, scrollToEnd} from "#src/lib/studio/transcript/scrolling/scroll-anchor.ts";
import {isNearEnd} from "#src/lib/workspace/preferences/reading-positions.ts";
import {useStudio} from "../studio-context.ts";

interface TranscriptScrollOptions {
  readonly threadId: string;
  readonly messages: readonly Message[];
  readonly pending: Message | undefined;
  readonly visible: boolean;
  readonly isLoaded: boolean;
  readonly scroller: RefObject<HTMLElement | null>;
  readonly restoreTarget: RefObject<RestoreTarget | null>;
}

/** Changes when there is something new to read. */
function latestActivity(messages: readonly Message[], pending: Message | undefined): string {
  const last = messages.at(-1);
  const lengths = messages
    .filter(message => message.status === "streaming")
    .map(({content}) => content.length);
  return [pending?.id, last?.id, last?.content.length, ...lengths].join();
}

/** Pins a transcript to its end or keeps the reader's place. Returns refs for its content and its message list. */
export function useTranscriptScroll(options: TranscriptScrollOptions) {
  const {threadId, messages, pending, visible, isLoaded, scroller, restoreTarget} = options;
  const studio = useStudio();
  const content = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const bottomRequest = useStore(studio.scroll, scroll => scroll.bottomRequest);
  const hasMessages = messages.length > 0;

  useLayoutEffect(() => {
    if (!visible || !scroller.current || !content.current || !list.current) return;
    return trackReadingPlace(
      {scroller: scroller.current, content: content.current, list: list.current},
      {studio, threadId, isRestorePending: () => restoreTarget.current !== null},
    );
  }, [studio, threadId, visible, scroller, restoreTarget]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each request scrolls again
  useLayoutEffect(() => {
    if (visible && scroller.current && studio.scroll.get().pinned) scrollToEnd(scroller.current);
  }, [studio, visible, scroller, bottomRequest]);

  // A pinned transcript follows through its resize observer, which saves a forced layout per delta.
  const activity = latestActivity(messages, pending);
  const isBlank = !hasMessages && !pending;
  const seenActivity = useRef<string>(undefined);
  useLayoutEffect(() => {
    const isFirstLayout = seenActivity.current === undefined;
    seenActivity.current = activity;
    if (!visible) return;
    if (isBlank && scroller.current) moveScroll(scroller.current, 0);
    const isBehind = !isBlank && !studio.scroll.get().pinned && !restoreTarget.current;
    // A session that was opened by following a member starts at its end too.
    if (isBehind && isFirstLayout) studio.keepAtBottom();
    else studio.scroll.patch({jumpOffered: isBehind});
  }, [studio, activity, isBlank, visible, scroller, restoreTarget]);

  const canRestore = visible && isLoaded && hasMessages;
  useLayoutEffect(() => {
    const target = restoreTarget.current;
    if (!target || !scroller.current || (target.threadId === threadId && !canRestore)) return;
    restoreTarget.current = null;
    const anchor = list.current?.querySelector(`[data-message-id="${CSS.escape(target.anchorMessageId)}"]`);
    if (target.threadId !== threadId || !anchor) {
      studio.keepAtBottom();
      return;
    }
    const release = holdReadingPlace(scroller.current, anchor, target.offset);
    studio.scroll.patch({pinned: isNearEnd(scroller.current)});
    // Sending a message during the hold must be able to scroll to the end.
    const unsubscribe = studio.scroll.subscribe(() => studio.scroll.get().pinned && release());
    return () => {
      unsubscribe();
      release();
    };
  }, [studio, threadId, canRestore, scroller, restoreTarget]);

  return {content, list};
}
