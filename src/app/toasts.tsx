import {X} from "lucide-react";
import {useEffect, useEffectEvent} from "react";
import {IconButton} from "../kit/controls.tsx";
import type {Toast} from "./root-state.ts";
import "./toasts.css";

const TOAST_MS = 6000;

export interface ToastsProps {
  readonly toast: Toast | null;
  readonly onDismiss: () => void;
}

/** The latest notice, for six seconds. The region stays in the page, so that each one is read out. */
export function Toasts({toast, onDismiss}: ToastsProps) {
  const dismiss = useEffectEvent(onDismiss);
  useEffect(() => {
    if (!toast) return;
    const timer = setTimeout(() => dismiss(), TOAST_MS);
    return () => clearTimeout(timer);
  }, [toast]);
  return (
    <div className="toasts" role="status">
      {toast && (
        <div className="toast">
          <span>{toast.text}</span>
          <IconButton label="Dismiss notice" onClick={onDismiss}>
            <X size={16} />
          </IconButton>
        </div>
      )}
    </div>
  );
}
