import {X} from "lucide-react";
import {IconButton} from "../kit/controls.tsx";
import {shieldFromPresses} from "../kit/press-shield.ts";
import {currentToast, dismissToast} from "../lib/state/toasts.ts";
import {useStore} from "../lib/state/use-store.ts";
import "./toasts.css";

/** The live region stays mounted so that screen readers announce each toast. */
export function Toasts() {
  const toast = useStore(currentToast);
  return (
    <div className="toasts" role="status">
      {toast && (
        <div key={toast.id} ref={shieldFromPresses} className="toast">
          <span>{toast.text}</span>
          <IconButton label="Dismiss notice" onClick={dismissToast}>
            <X size={16} />
          </IconButton>
        </div>
      )}
    </div>
  );
}
