import {memo} from "react";
import type {ModelInfo, Room} from "#shared/service/records.ts";
import {classNames} from "#src/kit/class-names.ts";
import {isImportMarker} from "#src/lib/studio/transcript/message-checks.ts";
import {isSameRow, type TranscriptRow} from "#src/lib/studio/transcript/transcript-rows.ts";
import {AssistantReply} from "./assistant-reply.tsx";
import {OwnMessage, TeammateMessage} from "./user-message.tsx";
import "./chat-message.css";

interface ChatMessageProps extends TranscriptRow {
  readonly models: readonly ModelInfo[];
  readonly mode: Room["agentMode"];
}

/** One transcript entry: a system line, a member's message, or a part of a reply. */
export const ChatMessage = memo(
  function ChatMessage(props: ChatMessageProps) {
    const {transcript, own, group, isNew, older} = props;
    const {message, key, first} = transcript;
    if (isImportMarker(message)) return null;
    if (message.role === "system") return <p className="system-message">{message.content}</p>;

    const shared = classNames(
      "message",
      group?.previous && "grouped-previous",
      group?.next && "grouped-next",
      isNew && first && "message-arriving",
    );
    if (message.role === "assistant")
      return (
        <article
          className={classNames(
            shared,
            "assistant-message",
            !first && "assistant-continuation",
            older && "assistant-older",
          )}
          data-message-id={key}
          data-run-id={message.id}
          aria-label={first ? undefined : "Assistant continuation"}
        >
          <AssistantReply {...props} />
        </article>
      );
    return (
      <article
        className={classNames(shared, own ? "own-message" : "teammate-message")}
        data-message-id={key}
        aria-label={own ? "Your message" : undefined}
      >
        {own ? <OwnMessage {...props} /> : <TeammateMessage {...props} />}
      </article>
    );
  },
  (a, b) => a.models === b.models && a.mode === b.mode && isSameRow(a, b),
);
