import {
  createContext,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useContext,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import {createPortal} from "react-dom";
import {focusableElements, nextFocusableAfter} from "../lib/focus.ts";
import {isInModal} from "./modal.tsx";
import {usePlacement} from "./use-placement.ts";
import "./pickers.css";

/** What an open picker tells the pickers that are opened from inside it. */
interface PickerNesting {
  readonly id: string;
  /** The ids of the enclosing pickers and its own, outermost first. */
  readonly ancestors: readonly string[];
  /** The control of the outermost picker: a nested one takes the place of its parent. */
  readonly anchor: RefObject<HTMLElement | null>;
  readonly open: boolean;
  readonly setNested: (isOpen: boolean) => void;
}

const NestingContext = createContext<PickerNesting | null>(null);

export interface AnchoredPickerProps {
  readonly open: boolean;
  readonly onClose: () => void;
  /** The control that opened it. */
  readonly anchor: RefObject<HTMLElement | null>;
  /** What takes the focus on opening; the first control when it answers none. */
  readonly initialFocus?: () => HTMLElement | null | undefined;
  readonly id?: string;
  readonly label: string;
  readonly className?: string;
  readonly width: number;
  readonly maxHeight?: number;
  /** Keeps the content while closed, hidden. */
  readonly keepMounted?: boolean;
  /** Sees each key first; one whose default it prevents is not looked at again. */
  readonly onKeyDown?: (event: KeyboardEvent<HTMLElement>) => void;
  readonly children: ReactNode;
}

/** A floating dialog beside the control that opened it, always inside what the user sees. */
export function AnchoredPicker({
  open,
  onClose,
  anchor,
  initialFocus,
  id: givenId,
  label,
  className = "",
  width,
  maxHeight = 560,
  keepMounted = false,
  onKeyDown,
  children,
}: AnchoredPickerProps) {
  const ownId = useId();
  const id = givenId ?? ownId;
  const panel = useRef<HTMLDivElement>(null);
  const [isNestedOpen, setNested] = useState(false);

  const parent = useContext(NestingContext);
  const tellParent = parent?.setNested;
  const outerAnchor = parent?.anchor ?? anchor;
  const outerAncestors = parent?.ancestors;
  const nesting = useMemo(
    () => ({id, ancestors: [...(outerAncestors ?? []), id], anchor: outerAnchor, open, setNested}),
    [id, outerAncestors, outerAnchor, open],
  );

  useLayoutEffect(() => {
    if (!open) return;
    tellParent?.(true);
    return () => tellParent?.(false);
  }, [open, tellParent]);

  const followParent = useEffectEvent(onClose);
  const isLeftOpen = open && parent?.open === false;
  useEffect(() => {
    if (isLeftOpen) followParent();
  }, [isLeftOpen]);

  usePlacement({open, panel, anchor: outerAnchor, width, maxHeight});

  const takeFocus = useEffectEvent((element: HTMLElement) => {
    const first = initialFocus?.() ?? focusableElements(element)[0];
    first?.focus({preventScroll: true});
  });
  useLayoutEffect(() => {
    if (open && panel.current) takeFocus(panel.current);
  }, [open]);

  const close = (focus: "stays" | "returns" | "goes on") => {
    tellParent?.(false);
    onClose();
    if (focus === "stays") return;
    requestAnimationFrame(() => {
      const control = anchor.current;
      const next = control && focus === "goes on" ? nextFocusableAfter(control) : null;
      (next ?? control)?.focus({preventScroll: true});
    });
  };

  const closeWhenLeft = useEffectEvent(({target}: Event) => {
    if (!(target instanceof Element)) return;
    const isInside =
      panel.current?.contains(target) ||
      anchor.current?.contains(target) ||
      target.closest(`.modal-backdrop, [data-picker-ancestors~="${CSS.escape(id)}"]`);
    if (!isInside) close("stays");
  });
  const closeOnEscape = useEffectEvent((event: globalThis.KeyboardEvent) => {
    if (event.key !== "Escape" || event.defaultPrevented || isNestedOpen || isInModal(event.target)) return;
    event.preventDefault();
    close("returns");
  });
  useEffect(() => {
    if (!open) return;
    const stop = new AbortController();
    document.addEventListener("pointerdown", event => closeWhenLeft(event), {signal: stop.signal});
    document.addEventListener("focusin", event => closeWhenLeft(event), {signal: stop.signal});
    document.addEventListener("keydown", event => closeOnEscape(event), {signal: stop.signal});
    return () => stop.abort();
  }, [open]);

  const keyDown = (event: KeyboardEvent<HTMLElement>) => {
    // The keys of a dialog or a picker opened from here arrive too, though it stands elsewhere in the page.
    const isOwnKey = event.target instanceof Element && event.currentTarget.contains(event.target);
    if (!isOwnKey || isInModal(event.target)) return;
    onKeyDown?.(event);
    if (event.defaultPrevented) return;
    const way = wayOut(event);
    if (!way) return;
    event.preventDefault();
    event.stopPropagation();
    close(way);
  };

  if (!open && !keepMounted) return null;
  return createPortal(
    <div
      ref={panel}
      id={id}
      role="dialog"
      aria-label={label}
      aria-hidden={isNestedOpen || undefined}
      className={`picker ${className}`.trim()}
      data-picker-ancestors={outerAncestors?.join(" ") ?? ""}
      hidden={!open}
      inert={isNestedOpen}
      onKeyDown={keyDown}
    >
      <NestingContext value={nesting}>{children}</NestingContext>
    </div>,
    document.body,
  );
}

/** Where the focus goes when a key leads out of the picker. */
function wayOut(event: KeyboardEvent<HTMLElement>): "returns" | "goes on" | undefined {
  if (event.key === "Escape") return "returns";
  if (event.key !== "Tab") return undefined;
  const controls = focusableElements(event.currentTarget);
  if (event.shiftKey) return document.activeElement === controls[0] ? "returns" : undefined;
  return document.activeElement === controls.at(-1) ? "goes on" : undefined;
}
