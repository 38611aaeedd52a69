import type {RailMark} from "#src/lib/workspace/rail/rail-marks.ts";
import "./rail-mark-icon.css";

/** A project's status, at the bottom right corner of a positioned parent. Decorative. */
export function RailMarkIcon({mark}: {readonly mark: RailMark | null}) {
  if (!mark) return null;
  return (
    <svg
      className="rail-mark-icon"
      data-mark={mark}
      width="12"
      height="12"
      viewBox="0 0 12 12"
      aria-hidden="true"
    >
      {mark === "working" && <circle cx="6" cy="6" r="4.25" pathLength="100" strokeDasharray="72 28" />}
      {mark === "finished" && <circle cx="6" cy="6" r="4" />}
      {(mark === "needs-you" || mark === "failed") && <path d="M6 3v3.25M6 9v.01" />}
    </svg>
  );
}
