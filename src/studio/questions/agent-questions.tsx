import {Check} from "lucide-react";
import {memo} from "react";
import {Notice, TextButton} from "#src/kit/controls.tsx";
import {isPending} from "#src/lib/studio/questions/question-records.ts";
import type {HostedQuestions} from "#src/lib/studio/questions/use-hosted-questions.ts";
import {QuestionCard} from "./question-card.tsx";
import "./agent-questions.css";

interface AgentQuestionsProps {
  readonly threadId: string;
  readonly questions: HostedQuestions;
}

/** The questions that a session's agent is waiting on. */
export const AgentQuestions = memo(function AgentQuestions({threadId, questions}: AgentQuestionsProps) {
  const {ready, reply, error, receipt} = questions.state;
  const pending = questions.state.questions.filter(isPending);
  if (pending.length === 0 && !error && !receipt) return null;
  return (
    <section className="waiting-card-group" aria-label="Agent questions">
      {error && (
        <Notice kind="warning" action={<TextButton onClick={questions.refresh}>Retry connection</TextButton>}>
          {error}
        </Notice>
      )}
      {receipt && (
        <Notice
          icon={<Check size={16} />}
          onDismiss={questions.dismissReceipt}
          dismissLabel="Dismiss answer confirmation"
        >
          {receipt}
        </Notice>
      )}
      {pending.map(request => (
        <QuestionCard
          key={request.id}
          threadId={threadId}
          request={request}
          ready={ready}
          reply={reply}
          onAnswer={questions.answer}
          onRetry={questions.retry}
        />
      ))}
    </section>
  );
});
