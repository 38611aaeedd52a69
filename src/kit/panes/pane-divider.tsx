import {type KeyboardEvent, type PointerEvent, type RefObject, useEffect, useRef, useState} from "react";
import {clamp} from "#src/lib/clamp.ts";
import {type PaneKind, paneBounds} from "./pane-bounds.ts";
import "./pane-divider.css";

const DEFAULT_CONTAINER_WIDTH = 1200;
const KEY_STEP = {sidebar: 16, chat: 2};

export interface PaneDividerProps {
  readonly label: string;
  /** The id of the pane that it resizes. */
  readonly controls: string;
  readonly kind: PaneKind;
  /** The element whose width the panes share. */
  readonly containerRef: RefObject<HTMLElement | null>;
  readonly value: number;
  /** Called for every intermediate value. */
  readonly onChange: (value: number) => void;
  /** Called with the final value. */
  readonly onCommit: (value: number) => void;
  readonly defaultValue: number;
  /** Pixels reserved for a third pane. */
  readonly reserve?: number;
}

interface Drag {
  readonly pointerId: number;
  readonly startX: number;
  readonly startValue: number;
  value: number;
}

/** A splitter between two panes: drag it, use the arrow keys, or double-click to reset. */
export function PaneDivider(props: PaneDividerProps) {
  const {kind, containerRef, onChange, onCommit, reserve} = props;
  const [containerWidth, setContainerWidth] = useState(DEFAULT_CONTAINER_WIDTH);
  const [isDragging, setDragging] = useState(false);
  const drag = useRef<Drag>(null);

  useEffect(() => {
    const container = containerRef.current;
    if (!container) return;
    const observer = new ResizeObserver(() =>
      setContainerWidth(container.clientWidth || DEFAULT_CONTAINER_WIDTH),
    );
    observer.observe(container);
    return () => observer.disconnect();
  }, [containerRef]);

  // Lets the stylesheet disable pointer events on iframes during a drag.
  useEffect(() => {
    if (!isDragging) return;
    document.documentElement.classList.add("workspace-resizing");
    return () => document.documentElement.classList.remove("workspace-resizing");
  }, [isDragging]);

  const bounds = paneBounds(kind, containerWidth, reserve);
  const value = clamp(props.value, bounds.min, bounds.max);
  const change = (next: number) => {
    const clamped = clamp(next, bounds.min, bounds.max);
    onChange(clamped);
    return clamped;
  };
  const set = (next: number) => onCommit(change(next));

  const press = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.currentTarget.focus({preventScroll: true});
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = {pointerId: event.pointerId, startX: event.clientX, startValue: value, value};
    setDragging(true);
  };
  const move = ({pointerId, clientX}: PointerEvent) => {
    const {current} = drag;
    if (current?.pointerId !== pointerId) return;
    const unit = kind === "sidebar" ? 1 : 100 / containerWidth;
    current.value = change(current.startValue + (clientX - current.startX) * unit);
  };
  const release = ({pointerId}: PointerEvent) => {
    const {current} = drag;
    if (current?.pointerId !== pointerId) return;
    drag.current = null;
    setDragging(false);
    onCommit(current.value);
  };

  const keyDown = (event: KeyboardEvent) => {
    const targets: Partial<Record<string, number>> = {
      ArrowLeft: value - KEY_STEP[kind],
      ArrowRight: value + KEY_STEP[kind],
      Home: bounds.min,
      End: bounds.max,
    };
    const target = targets[event.key];
    if (target === undefined) return;
    event.preventDefault();
    set(target);
  };

  const shown = Math.round(value);
  return (
    // biome-ignore lint/a11y/useSemanticElements: an <hr> is not interactive
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={props.label}
      aria-controls={props.controls}
      aria-valuemin={Math.round(bounds.min)}
      aria-valuemax={Math.round(bounds.max)}
      aria-valuenow={shown}
      aria-valuetext={kind === "sidebar" ? `${shown} pixels` : `${shown}% chat width`}
      title="Drag to resize. Double-click to reset."
      tabIndex={0}
      className={isDragging ? "pane-divider is-dragging" : "pane-divider"}
      onPointerDown={press}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={release}
      onLostPointerCapture={release}
      onDoubleClick={() => set(props.defaultValue)}
      onKeyDown={keyDown}
    />
  );
}
