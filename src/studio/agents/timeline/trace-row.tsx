/*
 * Renders one entry of the activity list: an optional fold button, a main button with label, time
 * bar and duration, and the details panel while the entry is open. Which rows are open, folded or
 * focused is held by the caller; the row reports clicks, focus and keys through actions, passing
 * its data along. isSameProps decides when new props make the memoised row render again.
 */
import {
  Bot,
  Check,
  ChevronRight,
  CircleAlert,
  CircleDashed,
  FileText,
  FlaskConical,
  Globe,
  Pencil,
  Search,
  Terminal,
  Wrench,
} from "lucide-react";
import {type KeyboardEvent, memo, useId, useState} from "react";
import {Spinner} from "#src/kit/controls.tsx";
import {isSameJson} from "#src/lib/state/equal-entries.ts";
import {shallowEqual} from "#src/lib/state/shallow-equal.ts";
import {rowStatus, type TraceRow, type TraceSpan} from "#src/lib/studio/agents/timeline-rows.ts";
import {durationText} from "#src/lib/studio/agents/timeline-ticks.ts";
import {describeTool} from "#src/lib/studio/agents/tool-descriptions.ts";
import {growIn} from "#src/lib/studio/transcript/entering-marks.ts";
import {TraceRowDetails} from "./trace-row-details.tsx";

/**
 * Deeper rows share the last step, so a depth of 6 is indented like 4.
 */
const MAX_INDENT = 4;

/**
 * Looked up by the kind from describeTool, or by "agent" for sub-agent rows; a kind without an
 * entry would leave Icon undefined and break the render.
 */
const KIND_ICONS = {
  agent: Bot,
  command: Terminal,
  read: FileText,
  edit: Pencil,
  search: Search,
  web: Globe,
  test: FlaskConical,
  tool: Wrench,
};

const STATE_MARKS = {
  running: <Spinner />,
  failed: <CircleAlert size={13} />,
  neutral: <CircleDashed size={13} />,
  complete: <Check size={13} />,
};

/** Stable for the life of the list, so that they never re-render a row. */
export interface RowActions {
  readonly toggleOpen: (row: TraceRow) => void;
  readonly toggleFold: (row: TraceRow) => void;
  readonly onFocus: (row: TraceRow) => void;
  /**
   * Attached to the list item, so it also receives keys pressed in the fold button and the details
   * panel.
   */
  readonly onKeyDown: (row: TraceRow, event: KeyboardEvent) => void;
  readonly zoomTo: (row: TraceRow) => void;
}

interface TraceRowProps extends TraceSpan {
  readonly row: TraceRow;
  readonly active: boolean;
  readonly isOpen: boolean;
  readonly isTabStop: boolean;
  readonly isSlowest: boolean;
  /** It arrived while the list was on screen. Read once. */
  readonly isNew: boolean;
  /** The timed rows below it; undefined unless it is folded. */
  readonly foldedSpans: readonly TraceSpan[] | undefined;
  readonly parentName: string | undefined;
  readonly actions: RowActions;
}

/** Rows are rebuilt whenever any call changes, so they are compared by value. */
function isSameProps(before: TraceRowProps, after: TraceRowProps): boolean {
  // The row object is new after a rebuild, so it is left out and just its depth and children join
  // the shallow comparison; tool and agent are compared separately. A further row field used for
  // rendering has to be added here, or its changes stay unseen. isNew is dropped because its later
  // change to false needs no render.
  const flat = ({row: {depth, children}, isNew: _, ...rest}: TraceRowProps) => ({...rest, depth, children});
  return (
    shallowEqual(flat(before), flat(after)) &&
    shallowEqual(before.row.tool, after.row.tool) &&
    isSameJson(before.row.agent, after.row.agent)
  );
}

/** The style sheet positions bars from the timeline's variables, so zooming and panning re-render no row. */
const barStyle = ({start, duration = 0}: TraceSpan) => ({"--start": start, "--duration": duration});

export const TraceRowView = memo(function TraceRowView(props: TraceRowProps) {
  const {row, start, duration, active, isOpen, foldedSpans, actions} = props;
  const {tool, agent} = row;
  const detailsId = useId();
  // useState keeps the value of the first render, so growIn stays attached when isNew later turns
  // false. A row already known before it mounts, such as one revealed by unfolding, does not
  // qualify.
  const [entersLive] = useState(props.isNew && active);
  const status = rowStatus(row, active);
  const {title, detail, kind} = agent
    ? {
        title: tool.title,
        detail: [agent.model ?? agent.harness, status.text].filter(Boolean).join(" · "),
        kind: "agent" as const,
      }
    : describeTool(tool);
  const Icon = KIND_ICONS[kind];
  const durationLabel = duration === undefined ? undefined : durationText(duration);

  // The fold button is outside the tab order because the list has one tab stop and the arrow keys
  // fold too. aria-controls is set only while the panel it names exists. The + figure is
  // row.children, whereas the marks come from foldedSpans, which holds timed rows only, so the two
  // can differ.
  return (
    <li
      ref={entersLive ? growIn : undefined}
      className="trace-row"
      data-kind={kind}
      data-state={status.state}
      style={{"--indent": Math.min(row.depth, MAX_INDENT)}}
      onKeyDown={event => actions.onKeyDown(row, event)}
    >
      {row.children > 0 && (
        <button
          type="button"
          className="trace-fold"
          tabIndex={-1}
          aria-label={`${foldedSpans ? "Expand" : "Collapse"} ${title} activity`}
          aria-expanded={!foldedSpans}
          onClick={() => actions.toggleFold(row)}
        >
          <ChevronRight size={13} className="disclosure-chevron" />
        </button>
      )}
      <button
        type="button"
        className="trace-button timeline-columns"
        tabIndex={props.isTabStop ? 0 : -1}
        aria-label={`${status.text}: ${tool.title}, ${durationLabel ?? "timing not recorded"}`}
        aria-expanded={isOpen}
        aria-controls={isOpen ? detailsId : undefined}
        onClick={() => actions.toggleOpen(row)}
        onFocus={() => actions.onFocus(row)}
      >
        <span className="trace-label">
          <Icon size={14} />
          <span className="trace-text">
            <span className="trace-title">{title}</span> {detail}
          </span>
          {foldedSpans && <span className="trace-hidden-count">+{row.children}</span>}
          <span className={`status-mark ${status.state}`}>{STATE_MARKS[status.state]}</span>
        </span>
        <span className="trace-track">
          {duration === undefined ? (
            <span className="trace-untimed">
              {status.state === "running" ? "Running" : "Timing not recorded"}
            </span>
          ) : (
            <span className="trace-bar" style={barStyle({start, duration})} />
          )}
          {foldedSpans?.map((span, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the marks are stateless
            <span key={index} className="trace-mark" style={barStyle(span)} />
          ))}
        </span>
        <span className="trace-duration">{durationLabel ?? "—"}</span>
      </button>
      {isOpen && (
        <TraceRowDetails
          id={detailsId}
          row={row}
          status={status}
          duration={duration}
          isSlowest={props.isSlowest}
          parentName={props.parentName}
          onZoom={() => actions.zoomTo(row)}
        />
      )}
    </li>
  );
}, isSameProps);
