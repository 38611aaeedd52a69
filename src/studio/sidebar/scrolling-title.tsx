import {useEffect, useRef, useState} from "react";
import "./scrolling-title.css";

const PIXELS_PER_SECOND = 24;

/** One line with an ellipsis. The hidden end slides into view while the enclosing button is hovered or focused. */
export function ScrollingTitle({text}: {readonly text: string}) {
  const frame = useRef<HTMLSpanElement>(null);
  /** How far the text must move to show its end: to the left, or to the right in Arabic and Hebrew. */
  const [shift, setShift] = useState(0);

  useEffect(() => {
    const visible = frame.current;
    const full = visible?.firstElementChild;
    if (!visible || !full) return;
    // A new text changes the copy's width, so this also measures again after a rename.
    const observer = new ResizeObserver(() => {
      const hidden = full.getBoundingClientRect().width - visible.getBoundingClientRect().width;
      const overflow = Math.max(0, Math.ceil(hidden));
      setShift(getComputedStyle(visible).direction === "rtl" ? overflow : -overflow);
    });
    observer.observe(visible);
    observer.observe(full);
    return () => observer.disconnect();
  }, []);

  return (
    <span
      ref={frame}
      // Otherwise, a long title in Arabic or Hebrew would lose its beginning.
      dir="auto"
      className="scrolling-title"
      title={text}
      data-overflowing={shift !== 0 || undefined}
      style={{"--shift": `${shift}px`, "--duration": `${Math.abs(shift) / PIXELS_PER_SECOND}s`}}
    >
      <span className="scrolling-title-full" data-text={text} aria-hidden="true" />
      <span className="scrolling-title-clipped">{text}</span>
    </span>
  );
}
