import {type RefObject, useLayoutEffect, useRef} from "react";

const MAX_HEIGHT = 160;
const SHRINK_TRANSITION = "height 160ms cubic-bezier(.2, 0, 0, 1)";

/**
 * Sizes the field's wrapper rather than the field. Measuring collapses the field for a moment, which would
 * otherwise lay out the transcript above it and clamp its scroll position.
 */
function fitToContent(field: HTMLTextAreaElement, animate: boolean): void {
  const wrapper = field.parentElement;
  if (!wrapper) return;
  Object.assign(field.style, {height: "0", overflowY: "hidden"});
  const content = field.scrollHeight;
  Object.assign(field.style, {height: "", overflowY: content > MAX_HEIGHT ? "auto" : "hidden"});
  // Zero while the pane is hidden.
  if (content === 0) return;
  wrapper.style.transition = animate ? SHRINK_TRANSITION : "";
  wrapper.style.height = `${Math.min(content, MAX_HEIGHT)}px`;
}

/** Grows a text area with its text, and shrinks it smoothly when a session's text is cleared. */
export function useAutoHeight(
  field: RefObject<HTMLTextAreaElement | null>,
  value: string,
  sessionId: string,
): void {
  const lastSessionId = useRef<string>(undefined);

  useLayoutEffect(() => {
    if (field.current) fitToContent(field.current, value === "" && lastSessionId.current === sessionId);
    lastSessionId.current = sessionId;
  }, [field, value, sessionId]);

  useLayoutEffect(() => {
    const element = field.current;
    if (!element) return;
    let width = element.offsetWidth;
    let frame = 0;
    const observer = new ResizeObserver(() => {
      if (element.offsetWidth === width) return;
      width = element.offsetWidth;
      // Resizing inside the callback would raise a ResizeObserver loop error.
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => fitToContent(element, false));
    });
    observer.observe(element);
    return () => {
      observer.disconnect();
      cancelAnimationFrame(frame);
    };
  }, [field]);
}
