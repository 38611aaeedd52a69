import {ArrowDown} from "lucide-react";
import "./jump-to-latest.css";

/** Floats over the bottom of a message list. Its parent must be positioned. */
export function JumpToLatest({onClick}: {readonly onClick: () => void}) {
  return (
    <button type="button" className="jump-to-latest" onClick={onClick}>
      <ArrowDown size={14} aria-hidden="true" />
      Jump to latest
    </button>
  );
}
