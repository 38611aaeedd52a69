import {type RefObject, useEffect, useLayoutEffect, useMemo, useRef} from "react";
import {slowestCall, type TraceRow, type TraceTiming} from "#src/lib/studio/agents/timeline-rows.ts";
import {TraceRowView} from "./trace-row.tsx";
import type {RowNavigation} from "./use-row-navigation.ts";

const AT_END_PX = 8;

interface TraceRowsProps {
  readonly ref: RefObject<HTMLOListElement | null>;
  readonly id: string;
  readonly rows: readonly TraceRow[];
  readonly timing: TraceTiming;
  readonly active: boolean;
  readonly navigation: RowNavigation;
}

/** Scrolls only the list; `scrollIntoView` would move the transcript too. */
function revealOpenRow(list: HTMLElement): void {
  const row = list.querySelector(".trace-row:has(> .details-panel)")?.getBoundingClientRect();
  const {top, bottom} = list.getBoundingClientRect();
  if (row && row.bottom > bottom) list.scrollTop += Math.min(row.bottom - bottom, row.top - top);
}

/** If the open output is in view, returns a function that scrolls it back to where it is now. */
function holdOutput(list: HTMLElement | null): (() => void) | undefined {
  // With the pointer on another row, that row must not move.
  const output = list?.querySelector(
    ":scope > :hover > .details-panel, :scope:not(:has(> :hover)) > * > .details-panel",
  );
  if (!list || !output) return;
  const topInList = () => output.getBoundingClientRect().top - list.getBoundingClientRect().top;
  const top = topInList();
  if (top + output.clientHeight <= 0 || top >= list.clientHeight) return;
  return () => {
    if (output.isConnected) list.scrollBy({top: Math.round(topInList() - top)});
  };
}

/**
 * Keeps the list at its end as rows arrive, unless the user has scrolled away or opened an output. Then it keeps the
 * output in place.
 */
function useStickToEnd(list: RefObject<HTMLElement | null>, rowCount: number, openId: string | undefined) {
  const isAtEnd = useRef(true);
  // Measured while rendering, before React adds the rows.
  const restoreOutput = holdOutput(list.current);

  function recheck(): void {
    const element = list.current;
    if (element)
      isAtEnd.current = element.scrollHeight - element.scrollTop - element.clientHeight <= AT_END_PX;
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when rows arrive
  useLayoutEffect(() => {
    if (isAtEnd.current) list.current?.scrollTo({top: list.current.scrollHeight});
    else restoreOutput?.();
  }, [rowCount]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: opening an output changes the height without scrolling
  useLayoutEffect(() => {
    if (list.current) revealOpenRow(list.current);
    recheck();
  }, [openId]);
  return recheck;
}

export function TraceRows({ref, id, rows, timing, active, navigation}: TraceRowsProps) {
  const {visibleRows, openId, folded, tabStopId, actions} = navigation;
  const onScroll = useStickToEnd(ref, rows.length, openId);
  const slowestId = useMemo(() => slowestCall(rows, timing), [rows, timing]);

  const foldedSpans = useMemo(() => {
    const spansBelow = (parentId: string) =>
      rows.flatMap(({tool, ancestors}) => (ancestors.includes(parentId) && timing.spans.get(tool.id)) || []);
    return new Map([...folded].map(parentId => [parentId, spansBelow(parentId)]));
  }, [rows, timing, folded]);

  const knownIds = useRef<ReadonlySet<string>>(undefined);
  useEffect(() => {
    knownIds.current = new Set(rows.map(({tool}) => tool.id));
  }, [rows]);

  const nameOf = (agentId: string | null | undefined) =>
    agentId ? rows.find(({agent}) => agent?.id === agentId)?.agent?.name : undefined;

  return (
    <ol ref={ref} id={id} className="trace-rows" aria-label="Tool activity" onScroll={onScroll}>
      {visibleRows.map(row => {
        const {id: rowId} = row.tool;
        return (
          <TraceRowView
            key={rowId}
            row={row}
            {...timing.spans.get(rowId)}
            active={active}
            isOpen={rowId === openId}
            isTabStop={rowId === tabStopId}
            isSlowest={rowId === slowestId}
            isNew={knownIds.current?.has(rowId) === false}
            foldedSpans={foldedSpans.get(rowId)}
            parentName={nameOf(row.agent?.parentId)}
            actions={actions}
          />
        );
      })}
    </ol>
  );
}
