import {ChevronRight} from "lucide-react";
import {memo, useState} from "react";
import type {ToolCall} from "#shared/service/records.ts";
import {Spinner} from "#src/kit/controls.tsx";
import {countText} from "#src/lib/text/text-limits.ts";
import {ActivityTimeline, type ActivityTimelineProps} from "./timeline/activity-timeline.tsx";
import {ToolStepList} from "./tool-step-list.tsx";

function CollapsedSteps({tools}: {tools: readonly ToolCall[]}) {
  // An imported session has thousands of steps, so each list mounts when it is first opened.
  const [wasOpened, setWasOpened] = useState(false);
  return (
    <details className="tool-steps" onToggle={() => setWasOpened(true)}>
      <summary className="disclosure-row">
        <ChevronRight size={14} className="disclosure-chevron" />
        {countText(tools.length, "step")}
        {tools.some(({status}) => status === "running") && (
          <span role="img" aria-label="In progress" className="status-mark">
            <Spinner />
          </span>
        )}
      </summary>
      {wasOpened && <ToolStepList tools={tools} />}
    </details>
  );
}

/** What a reply did: a timeline, or a plain list when it has no timing. */
export const ToolActivity = memo(function ToolActivity(props: ActivityTimelineProps) {
  const {tools, active = false, agents = []} = props;
  const [wasActive, setWasActive] = useState(active);
  if (active && !wasActive) setWasActive(true);

  if (tools.length === 0 && agents.length === 0) return null;
  if (wasActive || agents.length > 0 || tools.some(({startedAt}) => startedAt))
    return <ActivityTimeline {...props} />;
  return <CollapsedSteps tools={tools} />;
});
