import {StreamingMarkdown} from "#src/kit/markdown/streaming-markdown.tsx";
import {fadeIn, growIn} from "#src/lib/studio/transcript/entering-marks.ts";
import {hasText, isUndeliveredSteering} from "#src/lib/studio/transcript/message-checks.ts";
import type {TranscriptRow} from "#src/lib/studio/transcript/transcript-rows.ts";
import {Avatar} from "#src/people/avatar.tsx";
import {CopyPromptButton} from "./copy-prompt-button.tsx";
import {MessageAttachments, MessageTime, NoContentNote} from "./message-parts.tsx";
import {MessageReactions} from "./message-reactions.tsx";

/** For an author who is no longer a member. */
const FALLBACK_COLOR = "#6c7b9a";

function Bubble({transcript: {message}, active, own, steeringActive}: TranscriptRow) {
  return (
    <div className="message-bubble">
      <MessageAttachments message={message} />
      {hasText(message.content) && <StreamingMarkdown>{message.content}</StreamingMarkdown>}
      <NoContentNote message={message} active={active} />
      {isUndeliveredSteering(message) && !steeringActive && (
        <p ref={own ? growIn : fadeIn} role="status" className="message-note message-undelivered">
          Not delivered. Send again to continue.
        </p>
      )}
    </div>
  );
}

function Actions({transcript: {message, pending}, isNew}: TranscriptRow) {
  return (
    <>
      {pending ? (
        <div className="message-reactions" aria-hidden="true" />
      ) : (
        <MessageReactions messageId={message.id} reactions={message.reactions} newMessage={isNew} />
      )}
      {message.content && <CopyPromptButton key={message.content} message={message} />}
    </>
  );
}

export function OwnMessage(row: TranscriptRow) {
  const {transcript, group} = row;
  return (
    <>
      <Bubble {...row} />
      <div className="message-actions">
        <Actions {...row} />
        {!group?.next &&
          (group?.sending ? (
            <span role="status">Sending…</span>
          ) : (
            <MessageTime message={transcript.message} />
          ))}
      </div>
    </>
  );
}

export function TeammateMessage(row: TranscriptRow) {
  const {message} = row.transcript;
  const {authorId = "", authorName = "", authorImage} = message;
  const author = row.author ?? {id: authorId, name: authorName, image: authorImage, color: FALLBACK_COLOR};
  return (
    <>
      <div className="message-meta">
        <Avatar member={author} small />
        <strong>{authorName || author.name}</strong>
        <MessageTime message={message} />
      </div>
      <Bubble {...row} />
      <div className="message-actions">
        <Actions {...row} />
        {isUndeliveredSteering(message) && row.steeringActive && <span role="status">Sending…</span>}
      </div>
    </>
  );
}
