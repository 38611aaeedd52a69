import {MessageCircleQuestion} from "lucide-react";
import {type FormEvent, useId, useRef, useState} from "react";
import {Button, Spinner, StatusLine} from "#src/kit/controls.tsx";
import {useNow} from "#src/kit/hooks/use-now.ts";
import {keepAnswerDrafts, readAnswerDrafts} from "#src/lib/studio/questions/answer-drafts.ts";
import {NO_LONGER_WAITING, type QuestionReply} from "#src/lib/studio/questions/hosted-question-controller.ts";
import {
  buildQuestionAnswers,
  missingAnswersText,
  type QuestionDraft,
} from "#src/lib/studio/questions/question-answers.ts";
import {
  isAnswerable,
  type QuestionAnswer,
  type QuestionRequest,
} from "#src/lib/studio/questions/question-records.ts";
import {useFocusOnRemoval} from "../use-focus-on-removal.ts";
import {QuestionField} from "./question-field.tsx";

interface QuestionCardProps {
  readonly threadId: string;
  readonly request: QuestionRequest;
  readonly ready: boolean;
  /** The session's open answer, which may belong to another card. */
  readonly reply: QuestionReply | null;
  readonly onAnswer: (requestId: string, answers: readonly QuestionAnswer[]) => unknown;
  readonly onRetry: () => unknown;
}

function statusText(isWaiting: boolean, ready: boolean, reply: QuestionReply | null): string {
  if (!isWaiting) return NO_LONGER_WAITING;
  if (reply) return reply.state === "sending" ? "Sending your answer…" : reply.error;
  return ready ? "" : "Reconnecting before sending…";
}

export function QuestionCard({threadId, request, ready, reply, onAnswer, onRetry}: QuestionCardProps) {
  const headingId = useId();
  const [drafts, setDrafts] = useState(() => readAnswerDrafts(threadId, request.id));
  const isWaiting = isAnswerable(request, useNow(true));
  const ownReply = reply?.id === request.id ? reply : null;
  const isRetry = ownReply?.state === "retry";
  // Not while reconnecting: disabling a field would take the focus from an answer that is being typed.
  const disabled = reply !== null || !isWaiting;
  const answers = disabled || !ready ? null : buildQuestionAnswers(request, drafts);
  const status =
    statusText(isWaiting, ready, ownReply) ||
    (disabled || answers ? "" : missingAnswersText(request, drafts));
  const canSubmit = isRetry ? ready && isWaiting : answers !== null;
  const card = useRef<HTMLFormElement>(null);
  useFocusOnRemoval(card, ownReply !== null);

  function changeDraft(questionId: string, draft: QuestionDraft): void {
    const changed = new Map(drafts).set(questionId, draft);
    keepAnswerDrafts(threadId, request.id, changed);
    setDrafts(changed);
  }

  function onSubmit(event: FormEvent): void {
    event.preventDefault();
    if (answers) onAnswer(request.id, answers);
    else if (canSubmit) onRetry();
  }

  return (
    <form ref={card} className="waiting-card question-card" aria-labelledby={headingId} onSubmit={onSubmit}>
      <h2 id={headingId} className="waiting-card-head">
        <MessageCircleQuestion size={16} />
        Your answer is needed
      </h2>
      <div className="waiting-card-body">
        {request.questions.map(question => (
          <QuestionField
            key={question.id}
            question={question}
            draft={drafts.get(question.id)}
            disabled={disabled}
            onChange={draft => changeDraft(question.id, draft)}
          />
        ))}
      </div>
      <div className="waiting-card-actions small-buttons">
        <StatusLine>{status}</StatusLine>
        <Button type="submit" kind="primary" disabled={!canSubmit}>
          {ownReply?.state === "sending" && <Spinner />}
          {isRetry ? "Retry answer" : "Send answer"}
        </Button>
      </div>
    </form>
  );
}
