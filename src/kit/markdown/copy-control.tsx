import {Check, Copy} from "lucide-react";
import {classNames} from "#src/kit/class-names.ts";
import "./copy-control.css";

export type CopyState = "idle" | "copying" | "copied" | "error";

const FEEDBACK = {idle: "", copying: "", copied: "Copied", error: "Could not copy. Try again."};

interface CopyControlProps {
  readonly state: CopyState;
  readonly label: string;
  readonly compact?: boolean;
  readonly onCopy: () => void;
}

/** The button and status line that copying an answer, a prompt and code have in common. */
export function CopyControl({state, label, compact = false, onCopy}: CopyControlProps) {
  const Icon = state === "copied" ? Check : Copy;
  const isCopying = state === "copying";
  return (
    <span className={classNames("message-copy", compact && "message-copy-compact")} data-state={state}>
      {/* `disabled` would drop the keyboard focus. */}
      <button
        type="button"
        aria-label={label}
        title={label}
        aria-disabled={isCopying}
        onClick={isCopying ? undefined : onCopy}
      >
        <Icon size={14} aria-hidden="true" />
        <span className="message-copy-label">{isCopying ? "Copying…" : label}</span>
      </button>
      <span role="status" className={state === "error" ? "message-copy-error" : "message-copy-feedback"}>
        {FEEDBACK[state]}
      </span>
    </span>
  );
}
