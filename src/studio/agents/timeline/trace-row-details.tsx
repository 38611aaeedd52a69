/*
 * Renders the panel under an opened row: the full title, a status line, and then either facts
 * about a sub-agent or the input and output of a call. row.agent decides between the two.
 * Everything is derived from props, and the row hands in its own status, so both show the same
 * text.
 */
import {TextButton} from "#src/kit/controls.tsx";
import type {SubagentRecord} from "#src/lib/studio/agents/subagent-records.ts";
import type {RowStatus, TraceRow} from "#src/lib/studio/agents/timeline-rows.ts";
import {durationText} from "#src/lib/studio/agents/timeline-ticks.ts";
import {isPlainCommand, toolEndNote} from "#src/lib/studio/agents/tool-descriptions.ts";
import {countText} from "#src/lib/text/text-limits.ts";
import {DetailsPanel, ExitStatus, OutputBlock, ToolOutput} from "../tool-output.tsx";

function AgentFacts({agent, parentName}: {agent: SubagentRecord; parentName: string | undefined}) {
  const {model, effort, background, toolUses, tokens} = agent;
  // The comparisons with undefined keep a count of 0 in the list; a plain truth test would yield
  // 0, which filter(Boolean) drops together with undefined, false and empty strings.
  const settings = [
    model,
    effort,
    background && "Background",
    toolUses !== undefined && countText(toolUses, "tool use"),
    tokens !== undefined && `${tokens.toLocaleString()} tokens`,
  ].filter(Boolean);
  return (
    <>
      {agent.parentId && <p>Delegated by {parentName ?? "another sub-agent"}</p>}
      {agent.task && <p className="trace-prose">{agent.task}</p>}
      {settings.length > 0 && <p>{settings.join(" · ")}</p>}
      {agent.lastActivity && <p>{agent.lastActivity.label}</p>}
      {agent.summary && <p className="trace-prose">{agent.summary}</p>}
      {agent.error && <p className="activity-failure">{agent.error}</p>}
    </>
  );
}

function CallFacts({row: {tool}, status}: {row: TraceRow; status: RowStatus}) {
  const note = toolEndNote(tool);
  const isCommand = isPlainCommand(tool);
  // The status line above already shows status.text, so a status of "Exit code 2" for exit code 2
  // suppresses ExitStatus here. A missing truncated object counts as nothing cut, as do entries of
  // 0.
  return (
    <>
      {note && <p>{note}</p>}
      {status.text !== `Exit code ${tool.exitCode}` && <ExitStatus tool={tool} />}
      {tool.input && (
        <OutputBlock caption={isCommand ? "Command" : "Input"} label={isCommand ? "Command" : "Tool input"}>
          {tool.input}
        </OutputBlock>
      )}
      <ToolOutput
        tool={tool}
        placeholder={status.state === "running" ? "Waiting for output…" : "No output for this call."}
      />
      {Object.values(tool.truncated ?? {}).some(cut => cut > 0) && <p>Only the saved preview is shown.</p>}
    </>
  );
}

interface TraceRowDetailsProps {
  /**
   * Must equal the aria-controls value of the button that opens the panel.
   */
  readonly id: string;
  readonly row: TraceRow;
  readonly status: RowStatus;
  /**
   * Undefined when no timing is recorded, which removes both the time and the zoom button; a
   * duration of 0 keeps them.
   */
  readonly duration: number | undefined;
  readonly isSlowest: boolean;
  readonly parentName: string | undefined;
  readonly onZoom: () => void;
}

export function TraceRowDetails({
  id,
  row,
  status,
  duration,
  isSlowest,
  parentName,
  onZoom,
}: TraceRowDetailsProps) {
  return (
    <DetailsPanel id={id}>
      <p className="trace-full-title">{row.tool.title}</p>
      <div className="trace-status">
        <span>
          {status.text}
          {duration !== undefined && ` · ${durationText(duration)}`}
          {isSlowest && " · Longest recorded call"}
        </span>
        {duration !== undefined && (
          <TextButton onClick={onZoom}>
            {row.agent ? "Zoom to this sub-agent" : "Zoom to this call"}
          </TextButton>
        )}
      </div>
      {row.agent ? (
        <AgentFacts agent={row.agent} parentName={parentName} />
      ) : (
        <CallFacts row={row} status={status} />
      )}
    </DetailsPanel>
  );
}
