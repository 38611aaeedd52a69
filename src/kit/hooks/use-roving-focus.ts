import {type KeyboardEvent, useRef, useState} from "react";
import {clamp} from "#src/lib/clamp.ts";

export interface ListNavigation {
  /** Selects the arrow keys that move. Default: vertical. */
  readonly orientation?: "vertical" | "horizontal";
  /** Whether the arrow keys wrap around at the ends. Default: true. */
  readonly wrap?: boolean;
}

/**
 * The item that an arrow key, Home or End moves to from `current`; undefined for any other key.
 * Use it directly in a listbox that moves a highlight (`aria-activedescendant`) instead of the focus.
 */
export function itemForKey<Item>(
  key: string,
  items: readonly Item[],
  current: Item | undefined,
  {orientation = "vertical", wrap = true}: ListNavigation = {},
): Item | undefined {
  if (key === "Home") return items[0];
  if (key === "End") return items.at(-1);
  const [previous, next] =
    orientation === "vertical" ? ["ArrowUp", "ArrowDown"] : ["ArrowLeft", "ArrowRight"];
  if (key !== previous && key !== next) return undefined;
  const index = (current === undefined ? -1 : items.indexOf(current)) + (key === next ? 1 : -1);
  return wrap ? items.at(index % items.length) : items[clamp(index, 0, items.length - 1)];
}

export interface RovingFocusOptions<Id> extends ListNavigation {
  /** The enabled items, in order. */
  readonly ids: readonly Id[];
  /** Controls the position, for lists whose selection follows the focus. Default: the item focused last. */
  readonly activeId?: Id;
  /** The tab stop until an item has been focused. Default: the first item. */
  readonly defaultId?: Id;
  /** Called when a key moves the focus. */
  readonly onMove?: (id: Id) => void;
}

/** Roving tabindex: the list is one tab stop, and the arrow keys, Home and End move the focus inside it. */
export function useRovingFocus<Id>({
  ids,
  activeId,
  defaultId,
  onMove,
  ...navigation
}: RovingFocusOptions<Id>) {
  const elements = useRef(new Map<Id, HTMLElement>());
  const [focusedId, setFocusedId] = useState<Id>();
  const preferred = activeId === undefined ? [focusedId, defaultId] : [activeId];
  const current = preferred.find(id => id !== undefined && ids.includes(id));
  const tabStop = current ?? ids[0];
  const focus = (id: Id, options?: FocusOptions) => elements.current.get(id)?.focus(options);

  return {
    focus,
    /** For the list's element. */
    onKeyDown(event: KeyboardEvent): void {
      const target = itemForKey(event.key, ids, current, navigation);
      if (target === undefined || event.defaultPrevented) return;
      event.preventDefault();
      onMove?.(target);
      focus(target);
    },
    /** Spread on each item's element. */
    itemProps: (id: Id) => ({
      tabIndex: id === tabStop ? 0 : -1,
      onFocus: () => setFocusedId(id),
      ref(element: HTMLElement | null) {
        if (element) elements.current.set(id, element);
        else elements.current.delete(id);
      },
    }),
  };
}
