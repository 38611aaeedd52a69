import {memo, type UIEvent, useCallback, useEffect, useLayoutEffect, useMemo, useRef} from "react";
import {classNames} from "#src/kit/class-names.ts";
import {EmptyState, Notice, Spinner, StatusLine, TextButton} from "#src/kit/controls.tsx";
import {JumpToLatest} from "#src/kit/jump-to-latest.tsx";
import {
  channelKey,
  type HumanChatChannel,
  type HumanChatMessage,
  type HumanChatPendingMessage,
} from "#src/lib/people/chat/chat-records.ts";
import type {HumanChatWithDemo} from "#src/lib/people/chat/use-human-chat.ts";
import {useLatest} from "#src/lib/state/use-latest.ts";
import {useEnteringAnimation} from "#src/lib/studio/transcript/use-entering-animation.ts";
import {formatClockTime, formatDateTime} from "#src/lib/text/time.ts";
import {Avatar} from "../avatar.tsx";
import {useRecentMessages} from "./use-recent-messages.ts";
import "./chat-timeline.css";

const FOLLOW_THRESHOLD_PX = 40;

export interface ChatTimelineProps {
  readonly chat: HumanChatWithDemo;
  readonly channel: HumanChatChannel;
  readonly userId: string;
  /** Stay scrolled to the end. */
  readonly following: boolean;
  readonly onFollowing: (following: boolean) => void;
  readonly onJump: () => void;
}

/** Undefined for a time that is out of range. */
const isoTime = (ms: number): string | undefined => new Date(ms).toJSON() ?? undefined;

interface TimelineEntry {
  readonly key: string;
  readonly createdAt?: string;
  readonly message: HumanChatMessage | HumanChatPendingMessage;
}

/** A pending message has the same key as its confirmation, so it keeps its element. */
const timelineEntries = (
  messages: readonly HumanChatMessage[],
  pending: readonly HumanChatPendingMessage[],
  userId: string,
): readonly TimelineEntry[] => [
  ...messages.map(message => ({
    key: `${message.author.id}:${message.requestId || message.id}`,
    createdAt: isoTime(message.createdAt),
    message,
  })),
  ...pending.map(message => ({key: `${userId}:${message.requestId}`, message})),
];

/** A conversation's messages. Key it by channel. */
export function ChatTimeline({chat, channel, userId, following, onFollowing, onJump}: ChatTimelineProps) {
  const {messages, pending, loaded, loading, loadingOlder, hasMore, error} = chat.conversation;
  const {recent, hasHidden, showEarlier} = useRecentMessages(messages, following);
  const log = useRef<HTMLDivElement>(null);

  const entries = useMemo(() => timelineEntries(recent, pending, userId), [recent, pending, userId]);
  const arriving = useEnteringAnimation(`${userId}:${channelKey(channel)}`, entries, loaded);

  useLayoutEffect(() => {
    if (following) log.current?.scrollTo({top: log.current.scrollHeight});
  });
  // A growing draft or a software keyboard shrinks the log without rendering it.
  useEffect(() => {
    const element = log.current;
    if (!element || !following) return;
    let height = element.clientHeight;
    const observer = new ResizeObserver(() => {
      if (element.clientHeight < height) element.scrollTo({top: element.scrollHeight});
      height = element.clientHeight;
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [following]);

  const onScroll = ({currentTarget: {scrollHeight, scrollTop, clientHeight}}: UIEvent<HTMLElement>) =>
    onFollowing(scrollHeight - scrollTop - clientHeight < FOLLOW_THRESHOLD_PX);

  // The log's buttons are disabled or removed once pressed, which would drop the focus.
  const keepFocus = () => log.current?.focus({preventScroll: true});

  function reload(): void {
    keepFocus();
    void chat.load(channel);
  }

  async function loadEarlier(): Promise<void> {
    const anchor = log.current?.querySelector<HTMLElement>(".chat-message");
    const anchorTop = anchor?.offsetTop ?? 0;
    onFollowing(false);
    keepFocus();
    showEarlier();
    if (!hasHidden) await chat.load(channel, true);
    requestAnimationFrame(() => {
      if (anchor?.isConnected) log.current?.scrollBy({top: anchor.offsetTop - anchorTop});
    });
  }

  const latestSend = useLatest(({content, requestId}: HumanChatPendingMessage) => {
    keepFocus();
    void chat.send(channel, content, requestId);
  });
  const retry = useCallback((message: HumanChatPendingMessage) => latestSend.current(message), [latestSend]);

  return (
    <>
      <div className="chat-timeline">
        <div
          ref={log}
          role="log"
          aria-label={`Messages in ${channel.name}`}
          aria-live="off"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
          tabIndex={0}
          onScroll={onScroll}
        >
          {loaded && (hasHidden || hasMore) && (
            <TextButton className="chat-earlier" disabled={loading || loadingOlder} onClick={loadEarlier}>
              {loadingOlder && <Spinner />}
              Load earlier messages
            </TextButton>
          )}
          {loading && <StatusLine kind="busy">Loading messages…</StatusLine>}
          {loaded && entries.length === 0 && <EmptyConversation channel={channel} />}
          <TimelineRows {...{entries, arriving, userId}} onRetry={chat.connected ? retry : undefined} />
          {chat.typing.length > 0 && (
            <p role="status" className="hint chat-typing">
              {chat.typing.join(", ")} is typing…
            </p>
          )}
        </div>
        {!following && <JumpToLatest onClick={onJump} />}
      </div>
      {/* Outside the log, which is usually scrolled to its end. */}
      {error && (
        <Notice banner kind="error" action={<TextButton onClick={reload}>Try again</TextButton>}>
          {error}
        </Notice>
      )}
    </>
  );
}

function EmptyConversation({channel}: {readonly channel: HumanChatChannel}) {
  return channel.kind === "friend" ? (
    <EmptyState title={`Say hello to ${channel.name}.`}>
      Your conversation stays here when either of you switches projects.
    </EmptyState>
  ) : (
    <EmptyState title="Make room for a human conversation.">
      Plan together, ask a teammate, or share a small win. Everyone in this project can join in.
    </EmptyState>
  );
}

interface RowProps {
  readonly userId: string;
  /** Absent while disconnected. */
  readonly onRetry?: (message: HumanChatPendingMessage) => void;
}

interface TimelineRowsProps extends RowProps {
  readonly entries: readonly TimelineEntry[];
  readonly arriving: ReadonlySet<string>;
}

/** Memoized, because the panel renders several times for each new message. */
const TimelineRows = memo(function TimelineRows({entries, arriving, ...row}: TimelineRowsProps) {
  return entries.map(({key, message}) => (
    <HumanChatMessageItem key={key} message={message} arriving={arriving.has(key)} {...row} />
  ));
});

interface MessageItemProps extends RowProps {
  readonly message: TimelineEntry["message"];
  readonly arriving: boolean;
}

const HumanChatMessageItem = memo(function HumanChatMessageItem({
  message,
  userId,
  arriving,
  onRetry,
}: MessageItemProps) {
  const isPending = "status" in message;
  const sender = isPending || message.author.id === userId ? undefined : message.author;
  return (
    <article
      className={classNames("chat-message", !sender && "own", isPending && "pending", arriving && "arriving")}
    >
      {sender && <Avatar member={sender} small />}
      <p className="chat-message-meta">
        {sender && <strong>{sender.name}</strong>}
        {isPending ? (
          <span>{message.status === "failed" ? "Delivery not confirmed" : "Sending…"}</span>
        ) : (
          <time dateTime={isoTime(message.createdAt)} title={formatDateTime(message.createdAt)}>
            {formatClockTime(message.createdAt)}
          </time>
        )}
      </p>
      <p className="chat-message-text">{message.content}</p>
      {isPending && message.status === "failed" && (
        <Notice
          kind="error"
          action={
            <TextButton disabled={!onRetry} onClick={() => onRetry?.(message)}>
              Retry message
            </TextButton>
          }
        >
          {message.error}
        </Notice>
      )}
    </article>
  );
});
