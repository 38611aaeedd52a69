import {Check, ChevronRight, CircleDashed, Info} from "lucide-react";
import {type ReactNode, useId, useState} from "react";
import type {ToolCall} from "#shared/service/records.ts";
import {Spinner} from "#src/kit/controls.tsx";
import {toolEndNote, toolErrorStatus} from "#src/lib/studio/agents/tool-descriptions.ts";
import {DetailsPanel, ExitStatus, ToolOutput} from "./tool-output.tsx";
import "./tool-step-list.css";

export interface ToolStepListProps {
  readonly tools: readonly ToolCall[];
  readonly label?: string;
  /** The ids of calls whose success is not known, only that they ended. */
  readonly unverified?: ReadonlySet<string>;
  readonly unverifiedLabel?: string;
}

function StepIcon({tool, unverifiedLabel}: {tool: ToolCall; unverifiedLabel: string | undefined}) {
  const icon = (state: string, label: string, mark: ReactNode) => (
    <span role="img" aria-label={label} title={label} className={`status-mark ${state}`}>
      {mark}
    </span>
  );
  if (tool.status === "running") return icon("running", "In progress", <Spinner />);
  if (tool.status === "error") return icon("empty", toolErrorStatus(tool), <Info size={14} />);
  if (unverifiedLabel) return icon("unverified", unverifiedLabel, <CircleDashed size={14} />);
  // Not the call's own status: that is free text from the service.
  return icon("complete", "Completed", <Check size={14} />);
}

function StepDetails({id, tool}: {id: string; tool: ToolCall}) {
  const note = toolEndNote(tool);
  return (
    <DetailsPanel id={id}>
      <ExitStatus tool={tool} />
      {note && <p>{note}</p>}
      <ToolOutput
        tool={tool}
        placeholder={tool.status === "running" ? "Waiting for output…" : "No output for this step."}
      />
    </DetailsPanel>
  );
}

/** Tool calls without timing, with at most one expanded. */
export function ToolStepList({
  tools,
  label = "Response steps",
  unverified,
  unverifiedLabel = "Finished",
}: ToolStepListProps) {
  const panelId = useId();
  const [openId, setOpenId] = useState<string>();
  return (
    <ol className="tool-step-list" aria-label={label}>
      {tools.map(tool => {
        const isOpen = tool.id === openId;
        return (
          <li key={tool.id}>
            <button
              type="button"
              className="disclosure-row"
              aria-expanded={isOpen}
              aria-controls={isOpen ? panelId : undefined}
              onClick={() => setOpenId(isOpen ? undefined : tool.id)}
            >
              <StepIcon
                tool={tool}
                unverifiedLabel={unverified?.has(tool.id) ? unverifiedLabel : undefined}
              />
              <span className="tool-step-title" title={tool.title}>
                {tool.title}
              </span>
              <ChevronRight size={14} className="disclosure-chevron" />
            </button>
            {isOpen && <StepDetails id={panelId} tool={tool} />}
          </li>
        );
      })}
    </ol>
  );
}
