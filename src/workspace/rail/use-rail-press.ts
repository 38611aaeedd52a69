import {type PointerEvent, type RefObject, useEffect, useRef, useState} from "react";

const RAIL_LONG_PRESS_MS = 500;
const RAIL_DRAG_THRESHOLD_PX = 4;
const RAIL_PRESS_SLOP_PX = 10;

interface Press {
  readonly id: string;
  readonly element: HTMLElement;
  readonly pointerId: number;
  readonly x: number;
  readonly y: number;
  /** A finger or pen is "waiting" until it has been held, so that it can still scroll the rail. */
  phase: "waiting" | "armed" | "dragging" | "released";
  swallowsClick: boolean;
}

export interface RailDrag {
  readonly id: string;
  /** The gap that the item would drop into: 0 is above the first item. */
  readonly dropIndex: number;
}

export interface RailPressOptions {
  readonly rail: RefObject<HTMLElement | null>;
  readonly onLongPress: (id: string, element: HTMLElement) => void;
  readonly onDragStart: () => void;
  readonly onMove: (id: string, index: number) => void;
}

/** Distinguishes clicks, long presses and drags on the rail's items. */
export function useRailPress({rail, onLongPress, onDragStart, onMove}: RailPressOptions) {
  const press = useRef<Press>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [drag, setDrag] = useState<RailDrag | null>(null);

  useEffect(() => {
    const element = rail.current;
    const blockScrolling = (event: TouchEvent) => {
      if (press.current?.phase === "armed" || press.current?.phase === "dragging") event.preventDefault();
    };
    // React's own touch listeners are passive.
    element?.addEventListener("touchmove", blockScrolling, {passive: false});
    return () => {
      element?.removeEventListener("touchmove", blockScrolling);
      clearTimeout(timer.current);
    };
  }, [rail]);

  const forget = () => {
    clearTimeout(timer.current);
    press.current = null;
  };

  const heldBy = ({pointerId}: PointerEvent) =>
    press.current?.pointerId === pointerId && press.current.phase !== "released" ? press.current : null;

  const itemElements = () => [...(rail.current?.querySelectorAll(".rail-item") ?? [])];

  const dropIndexAt = (y: number) =>
    itemElements().filter(item => {
      const {top, height} = item.getBoundingClientRect();
      return top + height / 2 <= y;
    }).length;

  const release = (event: PointerEvent) => {
    const held = heldBy(event);
    if (!held) return;
    clearTimeout(timer.current);
    if (held.phase === "dragging" && event.type === "pointerup") {
      const from = itemElements().indexOf(held.element);
      const dropIndex = dropIndexAt(event.clientY);
      const target = dropIndex > from ? dropIndex - 1 : dropIndex;
      if (target !== from) onMove(held.id, target);
    }
    held.phase = "released";
    setDrag(null);
  };

  return {
    drag,

    start(id: string, event: PointerEvent<HTMLElement>): void {
      if (event.button !== 0 || !event.isPrimary) return;
      forget();
      const {currentTarget: element, pointerId, clientX: x, clientY: y} = event;
      const phase = event.pointerType === "mouse" ? "armed" : "waiting";
      const started: Press = {id, element, pointerId, x, y, phase, swallowsClick: false};
      press.current = started;
      if (phase === "armed") return;
      timer.current = setTimeout(() => {
        started.phase = "armed";
        started.swallowsClick = true;
        onLongPress(id, element);
      }, RAIL_LONG_PRESS_MS);
    },

    move(event: PointerEvent): void {
      // Without capture, a release outside the rail goes unnoticed.
      if (event.buttons === 0) release(event);
      const held = heldBy(event);
      if (!held) return;
      const [dx, dy] = [event.clientX - held.x, event.clientY - held.y];
      if (held.phase === "waiting" && Math.hypot(dx, dy) >= RAIL_PRESS_SLOP_PX) forget();
      if (held.phase === "armed" && Math.abs(dy) >= RAIL_DRAG_THRESHOLD_PX) {
        held.phase = "dragging";
        held.swallowsClick = true;
        held.element.setPointerCapture(held.pointerId);
        onDragStart();
      }
      if (held.phase !== "dragging") return;
      const dropIndex = dropIndexAt(event.clientY);
      setDrag(previous => (previous?.dropIndex === dropIndex ? previous : {id: held.id, dropIndex}));
    },

    /** For both `pointerup` and `pointercancel`. */
    release,

    /** Call on every click. True if it only ends a drag or a long press. */
    consumeClick(): boolean {
      const isSwallowed = press.current?.swallowsClick === true;
      forget();
      return isSwallowed;
    },
  };
}
