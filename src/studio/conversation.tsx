import type {Message} from "#shared/service/records.ts";
import {EmptyState, Spinner} from "../kit/controls.tsx";
import {useRoom} from "../lib/studio/room/room-context.ts";
import {Avatar} from "../people/avatar.tsx";
import {QuietCube} from "../people/emblems/emblem-variants.tsx";
import {TobbleMark} from "../people/emblems/tobble-mark.tsx";
import {useShownThread} from "./studio-context.ts";
import "./conversation.css";
import {MessageText} from "./message-text.tsx";

const time = new Intl.DateTimeFormat(undefined, {hour: "numeric", minute: "2-digit"});

export function ConversationPane() {
  const thread = useShownThread();
  const messages = useRoom(room => room.messages);
  if (!thread) return null;
  const own = messages.filter(({threadId}) => threadId === thread.id);
  return (
    <section className="conversation" aria-label={thread.title || "New session"}>
      {own.length ? (
        <ol>
          {own.map(message => (
            <ConversationMessage key={message.id} message={message} />
          ))}
        </ol>
      ) : (
        <EmptyState emblem={<QuietCube seed={thread.id} />} title="Nothing said yet">
          What you and your agents write in this session appears here.
        </EmptyState>
      )}
    </section>
  );
}

function ConversationMessage({message}: {readonly message: Message}) {
  const {role, authorId = "", authorName, authorImage, content, createdAt, status} = message;
  const isAgent = role === "assistant";
  const name = isAgent ? "Agent" : authorName || "Someone";
  const isWriting = status === "queued" || status === "streaming";
  return (
    <li data-message-id={message.id} data-role={role}>
      {isAgent ? <TobbleMark small /> : <Avatar member={{id: authorId, name, image: authorImage}} />}
      <div>
        <header>
          <strong>{name}</strong>
          <time dateTime={createdAt}>{time.format(new Date(createdAt))}</time>
          {isWriting && <Spinner />}
        </header>
        <MessageText text={content} />
      </div>
    </li>
  );
}
