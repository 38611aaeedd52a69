import type {ReactNode} from "react";
import {Button, ErrorLine} from "../controls.tsx";
import {Modal} from "./modal.tsx";

export interface ConfirmDialogProps {
  readonly title: string;
  readonly confirmLabel: string;
  /** Styles the confirm button as destructive. */
  readonly danger?: boolean;
  /** The confirm button's label while the action runs, such as "Deleting…". */
  readonly busy?: string | false;
  readonly error?: string | null;
  readonly onConfirm: () => void;
  /** Also called for Escape, the close button and a press on the backdrop. */
  readonly onCancel: () => void;
  readonly children: ReactNode;
}

/** Asks before an action. The caller unmounts it, so it can stay open to show progress or an error. */
export function ConfirmDialog({
  title,
  confirmLabel,
  danger = false,
  busy = false,
  error,
  onConfirm,
  onCancel,
  children,
}: ConfirmDialogProps) {
  return (
    <Modal title={title} onClose={onCancel}>
      <div className="modal-text">{children}</div>
      {error && <ErrorLine>{error}</ErrorLine>}
      <div className="modal-actions">
        <Button disabled={busy !== false} onClick={onCancel}>
          Cancel
        </Button>
        <Button kind={danger ? "danger" : "primary"} busy={busy} onClick={onConfirm}>
          {confirmLabel}
        </Button>
      </div>
    </Modal>
  );
}
