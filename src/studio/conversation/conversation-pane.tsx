import {useEffect, useRef, useState} from "react";
import {JumpToLatest} from "#src/kit/jump-to-latest.tsx";
import {prefersReducedMotion} from "#src/lib/motion.ts";
import {sameEntries} from "#src/lib/state/equal-entries.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {reconcilePendingSend} from "#src/lib/studio/composer/pending-send.ts";
import {useRoom} from "#src/lib/studio/room/room-context.ts";
import {isConversationVisible} from "#src/lib/studio/state/studio-state.ts";
import {afterNextPaint} from "#src/lib/studio/transcript/scrolling/scheduling.ts";
import {useEarlierMessages} from "#src/lib/studio/transcript/use-earlier-messages.ts";
import {Composer} from "../composer/composer.tsx";
import {useSessionSend} from "../composer/composer-context.tsx";
import {useIsFreshWhileCopying, useShownThread, useStudio, useStudioState} from "../studio-context.ts";
import {Transcript} from "./transcript.tsx";
import "./conversation-pane.css";

/** Returns `key` once its transcript has been painted, so that only what appears later is animated. */
function useMotionKey(key: string | undefined): string | undefined {
  const [readyKey, setReadyKey] = useState<string>();
  if (readyKey !== undefined && readyKey !== key) setReadyKey(undefined);
  useEffect(() => afterNextPaint(() => setReadyKey(key)), [key]);
  return readyKey;
}

/** The selected session's transcript above the composer. */
export function ConversationPane() {
  const studio = useStudio();
  const {roomId, token} = studio;
  const threadId = useStudioState(state => state.threadId);
  const visible = useStudioState(isConversationVisible);
  const fresh = useIsFreshWhileCopying();
  const thread = useShownThread();
  const tail = useRoom(room => room.messages.filter(message => message.threadId === threadId), sameEntries);
  const history = useEarlierMessages({roomId, token, thread, tail});
  const pending = reconcilePendingSend(useSessionSend()?.pending, threadId, history.messages).message;
  const jumpOffered = useStore(studio.scroll, scroll => scroll.jumpOffered);
  const scroller = useRef<HTMLElement>(null);
  const restoreTarget = useRef(studio.restoreTarget);

  const isLoaded = !history.awaitingFirstPage && !fresh;
  const isBlank = history.messages.length === 0 && !pending;
  const isEmpty = isBlank && isLoaded;
  const motionKey = useMotionKey(visible && isLoaded ? `${roomId}:${threadId}` : undefined);

  const jumpToLatest = () => {
    studio.scroll.patch({pinned: true, jumpOffered: false});
    const behavior = prefersReducedMotion() ? "instant" : "smooth";
    scroller.current?.scrollTo({top: scroller.current.scrollHeight, behavior});
    // The button is about to disappear with the focus.
    scroller.current?.focus({preventScroll: true});
  };

  return (
    <section
      className="conversation-pane"
      aria-label="Shared session"
      data-empty={isEmpty ? "" : undefined}
      data-motion-ready={motionKey}
    >
      <div className="transcript-area">
        <Transcript
          key={threadId}
          {...{threadId, history, pending, visible, isLoaded, scroller, restoreTarget}}
          isCopying={fresh && isBlank}
        />
        {jumpOffered && <JumpToLatest onClick={jumpToLatest} />}
      </div>
      <Composer transcriptEmpty={isEmpty} />
    </section>
  );
}
