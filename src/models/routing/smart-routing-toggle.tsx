import {Sparkles} from "lucide-react";
import {Spinner} from "#src/kit/controls.tsx";
import {saveState} from "#src/lib/models/routing/preference-saver.ts";
import type {SmartRoutingState} from "#src/lib/models/routing/use-smart-routing.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import "./smart-routing.css";

export interface SmartRoutingToggleProps {
  readonly smart: SmartRoutingState;
  /** Set while the project is offline. */
  readonly disabled?: boolean;
}

/** The router's switch in the composer's AI settings. */
export function SmartRoutingToggle({smart, disabled = false}: SmartRoutingToggleProps) {
  if (!smart.visible) return null;
  return (
    <div className="smart-routing-toggle">
      <button
        type="button"
        role="switch"
        aria-label="Maro"
        aria-checked={smart.value}
        aria-busy={smart.pending}
        // Not `disabled`, which would drop the keyboard focus during every save.
        aria-disabled={disabled || smart.disabled}
        title={disabled ? "Connect to change Maro." : smart.caption}
        onClick={() => disabled || smart.set(!smart.value)}
      >
        {smart.pending ? <Spinner /> : <Sparkles size={15} aria-hidden="true" />}
        {smart.value ? "Maro on" : "Maro off"}
        <span className="smart-routing-dot" />
      </button>
      {smart.error && (
        <span role="alert" className="inline-error smart-routing-error">
          {smart.error}
        </span>
      )}
    </div>
  );
}

/** Reports that choosing Auto in the model menu failed to switch the router on. */
export function DecidingLabel() {
  const error = useStore(saveState, save => (save?.source === "model-menu" ? save.error : ""));
  if (!error) return null;
  return (
    <span
      role="alert"
      className="inline-error smart-routing-error"
      title="Your Auto model choice was not saved. Choose Auto again to retry."
    >
      {error}
    </span>
  );
}
