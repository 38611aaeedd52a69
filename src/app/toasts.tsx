import {X} from "lucide-react";
import {IconButton} from "../kit/controls.tsx";
import {currentToast, dismissToast} from "../lib/state/toasts.ts";
import {useStore} from "../lib/state/use-store.ts";
import "./toasts.css";

/** The live region stays mounted so that screen readers announce each toast. */
export function Toasts() {
  const toast = useStore(currentToast);
  return (
    <div className="toasts" role="status">
      {toast && (
        <div className="toast">
          <span>{toast.text}</span>
          <IconButton label="Dismiss notice" onClick={dismissToast}>
            <X size={16} />
          </IconButton>
        </div>
      )}
    </div>
  );
}
