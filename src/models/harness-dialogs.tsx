import type {RefObject} from "react";
import {Button, Notice} from "../kit/controls.tsx";
import {Modal} from "../kit/dialogs/modal.tsx";
import type {HarnessCheck} from "../lib/models/harness/harness-rules.ts";

interface HarnessDialogProps {
  readonly harnessName: string;
  /** Recomputed on every render, because the catalog keeps refreshing while the dialog is open. */
  readonly check: HarnessCheck;
  readonly opener: RefObject<HTMLElement | null>;
  readonly onClose: () => void;
}

export function HarnessSwitchDialog(props: HarnessDialogProps & {modelName: string; onSwitch: () => void}) {
  const {harnessName, modelName, check, opener, onSwitch, onClose} = props;
  return (
    <Modal title={`Switch to ${harnessName} and ${modelName}?`} returnFocusTo={opener} onClose={onClose}>
      <p className="modal-text">
        This changes your harness and model for your next request. Requests already sent keep their original
        choices.
      </p>
      {!check.allowed && <Notice kind="warning">{check.reason}</Notice>}
      <div className="modal-actions">
        <Button onClick={onClose}>Cancel</Button>
        {check.allowed && (
          <Button
            kind="primary"
            onClick={() => {
              onSwitch();
              onClose();
            }}
          >
            Switch
          </Button>
        )}
      </div>
    </Modal>
  );
}

export function HarnessAvailabilityDialog(
  props: HarnessDialogProps & {loading: boolean; onRetry: (() => void) | undefined},
) {
  const {harnessName, check, opener, loading, onRetry, onClose} = props;
  return (
    <Modal title={`${harnessName} availability`} returnFocusTo={opener} onClose={onClose}>
      <Notice kind={check.allowed ? "info" : "warning"}>
        {check.allowed
          ? "This harness is available now. Close this message and choose it again."
          : check.reason}
      </Notice>
      <p className="modal-text">Your harness and model have not changed.</p>
      <div className="modal-actions">
        {onRetry && (
          <Button busy={loading && "Checking…"} onClick={onRetry}>
            Refresh availability
          </Button>
        )}
        <Button kind="primary" onClick={onClose}>
          Close
        </Button>
      </div>
    </Modal>
  );
}
