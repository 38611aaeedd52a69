/*
 * Keeps track of the open, folded and focused rows and turns keys and clicks into changes of that
 * state. The actions read the newest values through latest, so the memoised rows can be given the
 * same object on each render. Focus moves by position: an index in visibleRows must match the same
 * index in rowButtons, so the list has to render one main button per visible row, in that order.
 */
import {type KeyboardEvent, type RefObject, useMemo, useState} from "react";
import {useLatest} from "#src/lib/state/use-latest.ts";
import type {TraceRow} from "#src/lib/studio/agents/timeline-rows.ts";
import type {RowActions} from "./trace-row.tsx";

/** The main button of each visible row, in order. */
export const rowButtons = (list: HTMLElement | null): HTMLElement[] => [
  ...(list?.querySelectorAll<HTMLElement>(".trace-button") ?? []),
];

/** Which rows are open, folded and focused, and the tree-style keys that change that. */
export function useRowNavigation(
  rows: readonly TraceRow[],
  list: RefObject<HTMLElement | null>,
  zoomTo: (row: TraceRow) => void,
) {
  const [openId, setOpenId] = useState<string>();
  const [focusedId, setFocusedId] = useState<string>();
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set());
  const visibleRows = useMemo(
    () => rows.filter(row => !row.ancestors.some(id => folded.has(id))),
    [rows, folded],
  );
  const latest = useLatest({visibleRows, openId, folded, zoomTo});

  const actions = useMemo((): RowActions => {
    const indexOf = (id: string | undefined) =>
      latest.current.visibleRows.findIndex(({tool}) => tool.id === id);
    const focusRow = (index: number) => rowButtons(list.current)[index]?.focus();

    function toggleFold({tool}: TraceRow): void {
      setFolded(held => {
        const next = new Set(held);
        if (!next.delete(tool.id)) next.add(tool.id);
        return next;
      });
      // The new fold has not rendered yet, so index and buttons still agree.
      focusRow(indexOf(tool.id));
    }

    /** Returns whether it handled the key. */
    function applyKey(row: TraceRow, key: string): boolean {
      const {visibleRows, openId, folded} = latest.current;
      const {id} = row.tool;
      const index = indexOf(id);
      const isParent = row.children > 0;
      // An index outside the list, such as -1 or one past the end, finds no button and moves
      // nothing, yet the key counts as handled.
      if (key === "ArrowDown") focusRow(index + 1);
      else if (key === "ArrowUp") focusRow(index - 1);
      else if (key === "Home") focusRow(0);
      else if (key === "End") focusRow(visibleRows.length - 1);
      else if (key === "Escape" && openId !== undefined) {
        setOpenId(undefined);
        // The focus may be inside the panel that is about to disappear.
        focusRow(index);
      } else if (key === "ArrowLeft") {
        setOpenId(undefined);
        // On an unfolded parent the first press folds it and the next goes to the nearest
        // ancestor. A top-level row has none, so the focus stays.
        if (isParent && !folded.has(id)) toggleFold(row);
        else focusRow(indexOf(visibleRows[index]?.ancestors.at(-1)));
      } else if (key === "ArrowRight") {
        if (!isParent) setOpenId(id);
        else if (folded.has(id)) toggleFold(row);
        else focusRow(index + 1);
      } else return false;
      return true;
    }

    function onKeyDown(row: TraceRow, event: KeyboardEvent): void {
      // Inside the details, keys other than Escape keep their normal use, such as scrolling.
      const isInDetails = event.target instanceof Element && event.target.closest(".details-panel");
      if ((isInDetails && event.key !== "Escape") || !applyKey(row, event.key)) return;
      event.preventDefault();
      event.stopPropagation();
    }

    return {
      toggleFold,
      onKeyDown,
      toggleOpen: ({tool}) => setOpenId(held => (held === tool.id ? undefined : tool.id)),
      onFocus: ({tool}) => setFocusedId(tool.id),
      zoomTo: row => latest.current.zoomTo(row),
    };
  }, [latest, list]);

  // If the focused row was folded away, the first visible row takes the tab stop, so the list
  // stays reachable by Tab.
  const tabStop = visibleRows.find(({tool}) => tool.id === focusedId) ?? visibleRows[0];
  return {visibleRows, openId, folded, tabStopId: tabStop?.tool.id, actions};
}

export type RowNavigation = ReturnType<typeof useRowNavigation>;
