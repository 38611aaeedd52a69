import {CircleAlert} from "lucide-react";
import {StreamingMarkdown} from "#src/kit/markdown/streaming-markdown.tsx";
import {savedStepsNote, subagentDetailLine} from "#src/lib/studio/agents/subagent-texts.ts";
import type {SubagentNode} from "#src/lib/studio/agents/subagent-tree.ts";
import {DetailsPanel} from "./tool-output.tsx";
import {ToolStepList} from "./tool-step-list.tsx";

export function SubagentDetails({id, node}: {id: string; node: SubagentNode}) {
  const {agent, name, steps} = node;
  const detailLine = subagentDetailLine(node);
  const note = savedStepsNote(node);
  const hasFailed = agent.status === "error";
  return (
    <DetailsPanel id={id}>
      {detailLine && <p>{detailLine}</p>}
      {agent.task && (
        <div>
          <p className="details-caption">Task</p>
          <p className="subagent-task">{agent.task}</p>
        </div>
      )}
      {steps.length > 0 && (
        <ToolStepList
          tools={steps.map(step => step.tool)}
          label={`Steps by ${name}`}
          unverified={new Set(steps.filter(step => !step.verified).map(step => step.id))}
        />
      )}
      {note && <p>{note}</p>}
      {agent.summary && (
        <div>
          <p className="details-caption">Result</p>
          <StreamingMarkdown passive>{agent.summary}</StreamingMarkdown>
        </div>
      )}
      {hasFailed && (
        <p className="subagent-error activity-failure">
          <CircleAlert size={14} />
          {agent.error ?? "This subagent did not finish."}
        </p>
      )}
      {!agent.task && steps.length === 0 && !agent.summary && !hasFailed && <p>No details were saved.</p>}
    </DetailsPanel>
  );
}
