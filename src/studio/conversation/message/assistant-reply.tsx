import {CircleAlert, Square} from "lucide-react";
import {useMemo} from "react";
import {isLive, type Message, type ModelInfo, type Room} from "#shared/service/records.ts";
import {CopyAnswerButton} from "#src/kit/markdown/copy-answer-button.tsx";
import {executionModeLabel} from "#src/lib/models/harness/harness-catalog.ts";
import {HARNESS_TOOL_NAMES, messageModelLabel} from "#src/lib/models/model-names.ts";
import {extractSubagents} from "#src/lib/studio/agents/subagent-tree.ts";
import {fadeIn, growIn} from "#src/lib/studio/transcript/entering-marks.ts";
import {hasText, isContentTruncated} from "#src/lib/studio/transcript/message-checks.ts";
import {sectionsForEntry, stripAcpStatusLines} from "#src/lib/studio/transcript/response-sections.ts";
import type {TranscriptRow} from "#src/lib/studio/transcript/transcript-rows.ts";
import {GuardedDecisionChip} from "#src/models/routing/decision-chip.tsx";
import {Avatar} from "#src/people/avatar.tsx";
import {SubagentGroup} from "#src/studio/agents/subagent-group.tsx";
import {ToolActivity} from "#src/studio/agents/tool-activity.tsx";
import {MessageRunLine} from "../run-lane/message-run-line.tsx";
import {MessageAttachments, MessageTime, NoContentNote} from "./message-parts.tsx";
import {MessageReactions} from "./message-reactions.tsx";
import {ResponseSections} from "./response-sections.tsx";

interface AssistantReplyProps extends TranscriptRow {
  readonly models: readonly ModelInfo[];
  readonly mode: Room["agentMode"];
}

function MetaLine({
  transcript: {message},
  requester,
  models,
  modelName,
}: AssistantReplyProps & {readonly modelName: string}) {
  const {threadId, origin} = message;
  const engine = executionModeLabel(message);
  const tool = origin && HARNESS_TOOL_NAMES[origin.tool];
  return (
    <div className="message-meta">
      <Avatar
        member={{id: `session-agent:${threadId}`, name: "Session AI"}}
        small
        className="session-agent-avatar"
      />
      <strong>{modelName}</strong>
      {engine && engine.label !== "Preview" && <span title={engine.description}>{engine.label}</span>}
      {origin && (
        <span className="tag" title={`Imported from ${tool}${origin.model ? ` · ${origin.model}` : ""}`}>
          Imported · {tool}
        </span>
      )}
      <GuardedDecisionChip message={message} requester={requester} models={models} />
      {requester && <span>for {requester}</span>}
      <MessageTime message={message} />
    </div>
  );
}

/** An imported reply has no status lane to show how it ended. */
function ImportedOutcome({message: {origin, status}}: {readonly message: Message}) {
  if (!origin || (status !== "error" && status !== "cancelled")) return null;
  return (
    <p className="message-note">
      {status === "error" ? (
        <CircleAlert size={14} aria-hidden="true" />
      ) : (
        <Square size={12} aria-hidden="true" />
      )}
      {status === "error" ? "This request did not complete." : "Stopped"}
    </p>
  );
}

/** The content of a reply's article: its text and, on its last part, the run's status, steps and actions. */
export function AssistantReply(props: AssistantReplyProps) {
  const {transcript, models, mode, active, isNew, canCancel} = props;
  const {message, start, end, first, last} = transcript;
  const {id, content, status, modelCompletedAt, tools, agents, origin} = message;
  const work = useMemo(() => extractSubagents({tools, agents, origin}), [tools, agents, origin]);
  const modelName = messageModelLabel(message, models, mode);

  const isWriting = status === "streaming" && !modelCompletedAt;
  const isComplete = status === "complete" && !active;
  const visibleText = stripAcpStatusLines(content.slice(start, end), isWriting);
  const hasVisibleText = hasText(visibleText);
  const sections = sectionsForEntry(message, transcript)
    .map(section => ({...section, text: stripAcpStatusLines(section.text, isWriting)}))
    .filter(section => hasText(section.text));

  const copy = hasVisibleText && !active && !isLive(message) && (
    <CopyAnswerButton
      text={visibleText}
      label={isContentTruncated(message) ? "Copy visible response" : "Copy answer"}
    />
  );

  return (
    <>
      {first && <MetaLine {...props} modelName={modelName} />}
      <div className="message-body">
        {first && <MessageAttachments message={message} />}
        {hasVisibleText && (
          <ResponseSections blocks={sections} streaming={last && isWriting} collapsible={isComplete} />
        )}
        <NoContentNote message={message} active={active} />
        <ImportedOutcome message={message} />
        {last ? (
          // One structure before and after the run ends, so that open panels and the focus survive it.
          <div
            ref={isComplete ? fadeIn : undefined}
            className={isComplete ? "response-footer" : "response-progress"}
          >
            <MessageRunLine {...{message, work, modelName, canCancel, hasVisibleText}} />
            <div className="message-actions">
              {copy}
              <MessageReactions messageId={id} reactions={message.reactions} newMessage={isNew} />
            </div>
            <ToolActivity
              tools={work.ownTools}
              agents={origin ? undefined : work.agents}
              steps={work.steps}
              active={active && !modelCompletedAt}
            />
            {origin && <SubagentGroup agents={work.agents} steps={work.steps} scopeId={id} active={active} />}
          </div>
        ) : (
          copy && (
            <div ref={growIn} className="message-actions">
              {copy}
            </div>
          )
        )}
      </div>
    </>
  );
}
