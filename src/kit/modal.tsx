import {X} from "lucide-react";
import {type ReactNode, useEffect, useEffectEvent, useRef, useState} from "react";
import {createPortal} from "react-dom";
import {focusableElements, isCoarsePointer, isElementVisible} from "../lib/focus.ts";
import {IconButton} from "./controls.tsx";
import "./modal.css";

const OPEN_MODAL = ".modal[aria-modal='true']";
const FIELDS = ["[data-autofocus]:enabled", ":is(input, textarea, select):enabled"];
/** Where a user goes on whose way in has disappeared meanwhile. */
const FALLBACKS = ".mobile-navigation, .composer textarea";

export interface ModalProps {
  readonly title: string;
  readonly onClose: () => void;
  readonly wide?: boolean;
  readonly children: ReactNode;
}

/** The element stands in a dialog that takes all keys for itself. */
export function isInModal(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(OPEN_MODAL) !== null;
}

/** A dialog over everything else, until it is closed. */
export function Modal({title, onClose, wide = false, children}: ModalProps) {
  const dialog = useRef<HTMLDivElement>(null);
  // Read while drawing: a field of the dialog may take the focus before any effect runs.
  const [opener] = useState(() => document.activeElement);

  useEffect(() => {
    if (dialog.current) focusFirst(dialog.current);
    return () => returnFocus(opener);
  }, [opener]);

  const keyDown = useEffectEvent((event: KeyboardEvent) => {
    const element = dialog.current;
    const top = [...document.querySelectorAll(OPEN_MODAL)].filter(isElementVisible).at(-1);
    if (!element || element !== top) return;
    if (event.key === "Escape") {
      event.preventDefault();
      event.stopPropagation();
      onClose();
    } else if (event.key === "Tab") keepTabInside(event, element);
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => keyDown(event);
    document.addEventListener("keydown", listener, true);
    return () => document.removeEventListener("keydown", listener, true);
  }, []);

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes the dialog with Escape
    <div
      className="modal-backdrop"
      role="presentation"
      onMouseDown={event => event.target === event.currentTarget && onClose()}
    >
      <div
        ref={dialog}
        role="dialog"
        aria-modal="true"
        aria-label={title}
        className={wide ? "modal wide" : "modal"}
      >
        <header>
          <h2>{title}</h2>
          <IconButton label="Close dialog" onClick={onClose}>
            <X size={18} />
          </IconButton>
        </header>
        {children}
      </div>
    </div>,
    document.body,
  );
}

/** The first field, or where a field would bring up a software keyboard unasked, the first button. */
function focusFirst(dialog: HTMLElement): void {
  const candidates = isCoarsePointer() ? [] : FIELDS.flatMap(fields => [...dialog.querySelectorAll(fields)]);
  const field = candidates.find(isElementVisible) ?? dialog.querySelector("button:enabled");
  if (field instanceof HTMLElement) field.focus();
}

function returnFocus(opener: Element | null): void {
  const target =
    opener?.isConnected && opener !== document.body && isElementVisible(opener)
      ? opener
      : [...document.querySelectorAll(FALLBACKS)].find(isElementVisible);
  if (target instanceof HTMLElement) target.focus({preventScroll: true});
}

function keepTabInside(event: KeyboardEvent, dialog: HTMLElement): void {
  const controls = focusableElements(dialog);
  const [first, last] = [controls[0], controls.at(-1)];
  const {activeElement} = document;
  if (dialog.contains(activeElement) && activeElement !== (event.shiftKey ? first : last)) return;
  event.preventDefault();
  (event.shiftKey && activeElement === first ? last : first)?.focus();
}
