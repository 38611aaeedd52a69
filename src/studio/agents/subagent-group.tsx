import {
  Check,
  ChevronRight,
  CircleAlert,
  CircleDashed,
  CircleStop,
  Hourglass,
  Network,
  ShieldAlert,
} from "lucide-react";
import {memo, type ReactNode, useId, useMemo, useState} from "react";
import {classNames} from "#src/kit/class-names.ts";
import {Spinner} from "#src/kit/controls.tsx";
import {
  isSettled,
  type SubagentRecord,
  type SubagentStatus,
  subagentStatusText,
} from "#src/lib/studio/agents/subagent-records.ts";
import {subagentMeta, subagentNowText} from "#src/lib/studio/agents/subagent-texts.ts";
import {
  type AgentSteps,
  buildSubagentTree,
  type SubagentNode,
  subagentStats,
} from "#src/lib/studio/agents/subagent-tree.ts";
import {growIn} from "#src/lib/studio/transcript/entering-marks.ts";
import {formatElapsed} from "#src/lib/text/time.ts";
import {SubagentDetails} from "./subagent-details.tsx";
import "./subagent-group.css";

const STATUS_ICONS: Readonly<Record<SubagentStatus, ReactNode>> = {
  starting: <Spinner />,
  running: <Spinner />,
  waiting: <Hourglass size={14} />,
  "awaiting-approval": <ShieldAlert size={14} />,
  complete: <Check size={14} />,
  cancelled: <CircleStop size={14} />,
  error: <CircleAlert size={14} />,
  unknown: <CircleDashed size={14} />,
};

const idPart = (text: string) => text.replace(/[^\w-]/g, "_").slice(0, 80);

function SubagentStatusIcon({status, nowText}: {status: SubagentStatus; nowText: string}) {
  const word = subagentStatusText(status, "history");
  const isRedundant = nowText.startsWith(word) && !/[\p{L}\p{N}]/u.test(nowText.charAt(word.length));
  return (
    <span role="img" aria-label={word} aria-hidden={isRedundant} className={`status-mark ${status}`}>
      {STATUS_ICONS[status]}
    </span>
  );
}

interface RowProps {
  readonly node: SubagentNode;
  readonly scopeId: string;
  readonly now: number;
  readonly openness: ReadonlyMap<string, boolean>;
  readonly onToggle: (agentId: string, open: boolean) => void;
}

function SubagentRow({node, ...shared}: RowProps) {
  const {agent, name, children} = node;
  const id = `sa-${idPart(shared.scopeId)}-${idPart(agent.id)}`;
  const isOpen = shared.openness.get(agent.id) ?? false;
  const word = subagentStatusText(agent.status, "history");
  const nowText = isOpen && agent.status === "error" ? word : subagentNowText(node);
  const {steps, tokens, elapsedMs} = subagentMeta(node, shared.now);
  const hasMeta = Boolean(steps || tokens || elapsedMs);
  // The status then moves into the meta, which saves the row its second line.
  const isSettledPlain = hasMeta && isSettled(agent.status) && nowText === word;
  return (
    <li
      id={id}
      className={classNames(
        "subagent-row",
        agent.status,
        agent.status === "awaiting-approval" && "attention",
        isSettledPlain && "settled",
      )}
    >
      <button
        type="button"
        className="disclosure-row"
        aria-expanded={isOpen}
        aria-controls={`${id}-body`}
        onClick={() => shared.onToggle(agent.id, !isOpen)}
      >
        <SubagentStatusIcon status={agent.status} nowText={nowText} />
        <span className="subagent-texts">
          <strong title={name}>{name}</strong>
          {nowText && <span className="subagent-now">{nowText}</span>}
          {hasMeta && (
            <span className="subagent-meta">
              {isSettledPlain && <span>{word}</span>}
              {steps && <span>{steps}</span>}
              {tokens && <span>{tokens}</span>}
              {elapsedMs && (
                <time dateTime={`PT${Math.floor(elapsedMs / 1000)}S`}>{formatElapsed(elapsedMs)}</time>
              )}
            </span>
          )}
        </span>
        <ChevronRight size={14} className="disclosure-chevron" />
      </button>
      {isOpen && <SubagentDetails id={`${id}-body`} node={node} />}
      {children.length > 0 && (
        <ul>
          {children.map(child => (
            <SubagentRow key={child.agent.id} node={child} {...shared} />
          ))}
        </ul>
      )}
    </li>
  );
}

export interface SubagentGroupProps {
  readonly agents: readonly SubagentRecord[];
  readonly steps: AgentSteps;
  /** Makes the element ids unique; the reply's id. */
  readonly scopeId: string;
  readonly active?: boolean;
}

/** The saved sub-agents of an imported reply. */
export const SubagentGroup = memo(function SubagentGroup({
  agents,
  steps,
  scopeId,
  active = false,
}: SubagentGroupProps) {
  const captionId = useId();
  const [entersLive] = useState(active);
  const roots = useMemo(() => buildSubagentTree(agents, steps), [agents, steps]);
  const [openness, setOpenness] = useState<ReadonlyMap<string, boolean>>(new Map());
  const setOpen = (agentId: string, open: boolean) => setOpenness(held => new Map(held).set(agentId, open));

  // Opened once, unless the user has already chosen; it stays open when its status changes.
  for (const {id, status} of agents)
    if ((status === "awaiting-approval" || status === "error") && !openness.has(id)) setOpen(id, true);

  if (roots.length === 0) return null;
  const {total, failed, stopped} = subagentStats(agents);
  const shared = {scopeId, now: Date.now(), openness, onToggle: setOpen};
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for form controls
    <div
      role="group"
      aria-labelledby={captionId}
      className="subagent-group"
      ref={entersLive ? growIn : undefined}
    >
      <p id={captionId} className="subagent-caption">
        <Network size={14} />
        <span>
          Subagents {total}
          {!active && failed > 0 && <span className="activity-failure"> · {failed} failed</span>}
          {!active && stopped > 0 && ` · ${stopped} stopped`}
        </span>
      </p>
      <ul>
        {roots.map(node => (
          <SubagentRow key={node.agent.id} node={node} {...shared} />
        ))}
      </ul>
    </div>
  );
});
