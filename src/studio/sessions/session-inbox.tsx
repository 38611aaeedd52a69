import {Bot, ChevronRight, User} from "lucide-react";
import {useRef, useState} from "react";
import type {SessionMessage} from "#shared/service/records.ts";
import {Button, ErrorLine, Spinner} from "#src/kit/controls.tsx";
import {apiPath, errorText} from "#src/lib/service/api.ts";
import {useAction} from "#src/lib/service/use-action.ts";
import {shallowEqual} from "#src/lib/state/use-store.ts";
import {useConnectionStatus, useRoom} from "#src/lib/studio/room/room-context.ts";
import {countText} from "#src/lib/text/text-limits.ts";
import {useStudio, useStudioState} from "../studio-context.ts";
import {useFocusOnRemoval} from "../use-focus-on-removal.ts";
import "./session-inbox.css";

type Decision = "accepted" | "declined";

function sessionMessageStateLabel({status, deliveredAt}: SessionMessage): string {
  if (status === "declined") return "Declined";
  if (status === "pending") return "Waiting for approval";
  return deliveredAt ? "Sent to AI" : "In next AI context";
}

/** Context that other sessions sent to the shown one. */
export function SessionInbox() {
  const threadId = useStudioState(state => state.threadId);
  const messages = useRoom(
    room =>
      room.sessionMessages.filter(message => message.targetThreadId === threadId && !message.steeringRunId),
    shallowEqual,
  );
  return messages.length > 0 ? <Inbox key={threadId} messages={messages} /> : null;
}

function Inbox({messages}: {readonly messages: readonly SessionMessage[]}) {
  const [error, setError] = useState("");
  const pending = messages.filter(({status}) => status === "pending");
  const decided = messages.filter(({status}) => status !== "pending");
  const accepted = decided.filter(({status}) => status === "accepted");
  const lastAccepted = accepted.at(-1);
  const card = (message: SessionMessage) => (
    <MessageCard key={message.id} message={message} onError={setError} />
  );
  return (
    <section className="waiting-card-group" aria-label="Messages from other sessions">
      {error && <ErrorLine>{error}</ErrorLine>}
      {pending.map(card)}
      {decided.length > 0 && (
        <details className="session-inbox-history">
          <summary className="disclosure-row">
            <ChevronRight className="disclosure-chevron" size={14} aria-hidden="true" />
            <span>{countText(accepted.length, "shared context message")}</span>
            <span className="session-message-state">
              {lastAccepted ? sessionMessageStateLabel(lastAccepted) : "View history"}
            </span>
          </summary>
          {decided.map(card)}
        </details>
      )}
    </section>
  );
}

interface CardProps {
  readonly message: SessionMessage;
  readonly onError: (text: string) => void;
}

function MessageCard({message, onError}: CardProps) {
  const {memberId} = useStudio();
  const source = useRoom(room => room.threads.find(({id}) => id === message.sourceThreadId)?.title);
  const isFromAgent = message.kind === "agent";
  const Mark = isFromAgent ? Bot : User;
  return (
    <article className="waiting-card session-message" data-status={message.status}>
      <p className="waiting-card-head session-message-source">
        <Mark size={14} aria-hidden="true" />
        <strong>{source ?? "Another session"}</strong>
        <span>{isFromAgent ? "AI context" : message.authorName}</span>
        <span className="session-message-state">{sessionMessageStateLabel(message)}</span>
      </p>
      <p className="waiting-card-body session-message-content">{message.content}</p>
      {message.status === "pending" &&
        (message.recipientId === memberId ? (
          <DecisionButtons message={message} onError={onError} />
        ) : (
          <div className="waiting-card-actions">
            <p>The recipient can accept this message.</p>
          </div>
        ))}
    </article>
  );
}

function DecisionButtons({message, onError}: CardProps) {
  const {roomRequest} = useStudio();
  const connected = useConnectionStatus(status => status.connected);
  const [isDecided, setDecided] = useState(false);
  const decide = useAction(async (decision: Decision) => {
    onError("");
    try {
      await roomRequest(apiPath`/session-messages/${message.id}`, {decision}, "PATCH");
      setDecided(true);
    } catch (error) {
      onError(errorText(error, "This message could not be updated. Try again."));
    }
  });
  const disabled = !connected || decide.pending;
  const container = useRef<HTMLDivElement>(null);
  // The room's next snapshot removes the buttons, before or after the response.
  useFocusOnRemoval(container, decide.pending || isDecided);
  return (
    <div ref={container} className="waiting-card-actions small-buttons">
      <p>Add this message to your AI’s next context?</p>
      <Button disabled={disabled} onClick={() => decide.run("declined")}>
        Decline
      </Button>
      <Button kind="primary" disabled={disabled} onClick={() => decide.run("accepted")}>
        {decide.pending && <Spinner />}
        Accept
      </Button>
    </div>
  );
}
