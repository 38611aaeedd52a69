import {Component, type MouseEvent, type ReactNode, type RefObject, useRef} from "react";
import type {Message} from "#shared/service/records.ts";
import {StatusLine} from "#src/kit/controls.tsx";
import type {RestoreTarget} from "#src/lib/studio/state/studio-controller.ts";
import {contentHeight, moveScroll} from "#src/lib/studio/transcript/scrolling/scroll-anchor.ts";
import type {EarlierMessages} from "#src/lib/studio/transcript/use-earlier-messages.ts";
import {isNearEnd} from "#src/lib/workspace/preferences/reading-positions.ts";
import {useSessionSend} from "../composer/composer-context.tsx";
import {useStudio} from "../studio-context.ts";
import {EarlierMessagesLoader} from "./earlier-messages-loader.tsx";
import {AdmissionMessage} from "./message/admission-message.tsx";
import {TranscriptEntries} from "./transcript-entries.tsx";
import {useTranscriptScroll} from "./use-transcript-scroll.ts";

interface PrependAnchorProps {
  readonly firstId: string | undefined;
  readonly scroller: RefObject<HTMLElement | null>;
  readonly onPrepended: () => void;
  readonly children: ReactNode;
}

/**
 * Keeps the distance from the end when the first message changes. A class, because only `getSnapshotBeforeUpdate`
 * can measure just before React changes the DOM.
 */
class PrependAnchor extends Component<PrependAnchorProps> {
  override getSnapshotBeforeUpdate(previous: PrependAnchorProps): number | null {
    const scroller = this.props.scroller.current;
    return scroller && previous.firstId !== this.props.firstId
      ? contentHeight(scroller) - scroller.scrollTop
      : null;
  }

  override componentDidUpdate(_props: unknown, _state: unknown, distance: number | null): void {
    const scroller = this.props.scroller.current;
    if (!scroller || distance === null) return;
    moveScroll(scroller, contentHeight(scroller) - distance);
    this.props.onPrepended();
  }

  override render(): ReactNode {
    return this.props.children;
  }
}

export interface TranscriptProps {
  readonly threadId: string;
  readonly history: EarlierMessages;
  /** The local copy of the message being sent. */
  readonly pending: Message | undefined;
  readonly visible: boolean;
  /** Neither the first page nor a copy of local conversations is awaited. */
  readonly isLoaded: boolean;
  /** Local conversations are about to fill an empty project. */
  readonly isCopying: boolean;
  readonly scroller: RefObject<HTMLElement | null>;
  /** Cleared once it has been applied or dropped. */
  readonly restoreTarget: RefObject<RestoreTarget | null>;
}

/** The scrolling history of one session. Key it by the session's id. */
export function Transcript(props: TranscriptProps) {
  const {threadId, history, pending, visible, isCopying, scroller, restoreTarget} = props;
  const {messages, hasEarlier, awaitingFirstPage, loading, error} = history;
  const studio = useStudio();
  const admission = useSessionSend()?.admission;
  const {content, list} = useTranscriptScroll({...props, messages});
  const earlierLoad = useRef<{readonly refocus: boolean}>(undefined);

  const loadEarlierMessages = async (userInitiated = true) => {
    if (loading) return;
    if (userInitiated) studio.stopFollowingNewest();
    earlierLoad.current = {refocus: awaitingFirstPage};
    if ((await history.loadEarlier()) !== "loaded") earlierLoad.current = undefined;
  };

  const onReachTop = () => {
    const {pinned} = studio.scroll.get();
    // A pinned transcript that is far from its end is on its way there, and only passing the top.
    if (!scroller.current || !visible || restoreTarget.current || (pinned && !isNearEnd(scroller.current)))
      return;
    void loadEarlierMessages(!pinned);
  };

  /** The load button may have disappeared with the focus. */
  const recoverFocus = () => {
    const load = earlierLoad.current;
    earlierLoad.current = undefined;
    if (load && (load.refocus || !hasEarlier) && document.activeElement === document.body)
      scroller.current?.focus({preventScroll: true});
  };

  const onClick = ({target}: MouseEvent) => {
    if (target instanceof Element && target.closest("summary, [aria-expanded]")) studio.stopFollowingNewest();
  };

  return (
    // biome-ignore lint/a11y: it only observes clicks on its controls
    <section
      ref={scroller}
      className="transcript-scroller"
      aria-label="Session history"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
      tabIndex={0}
      onClick={onClick}
    >
      <div ref={content} className="transcript-content">
        {isCopying && <StatusLine kind="busy">Loading conversations…</StatusLine>}
        {hasEarlier && (
          <EarlierMessagesLoader
            {...{loading, error, scroller, onReachTop}}
            initial={awaitingFirstPage}
            layoutKey={`${messages.length}:${visible}`}
            onLoad={() => void loadEarlierMessages()}
          />
        )}
        <PrependAnchor firstId={messages[0]?.id} scroller={scroller} onPrepended={recoverFocus}>
          <div ref={list} className="message-list">
            <TranscriptEntries {...{threadId, messages, pending}} ready={!awaitingFirstPage} />
            {pending && admission && <AdmissionMessage request={admission} />}
          </div>
        </PrependAnchor>
      </div>
    </section>
  );
}
