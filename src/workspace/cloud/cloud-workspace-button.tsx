import {Cloud, Lock, Monitor} from "lucide-react";
import {useEffect, useState} from "react";
import {Button, ErrorLine, IconButton, Notice, Spinner, StatusLine} from "#src/kit/controls.tsx";
import {Modal} from "#src/kit/dialogs/modal.tsx";
import {useStore} from "#src/lib/state/use-store.ts";
import {
  type CloudWorkspace,
  type CloudWorkspaceStatus,
  cloudStateLabel,
  describeExpiry,
  describeRestorePause,
  describeRetention,
  describeSaves,
} from "#src/lib/workspace/cloud/cloud-records.ts";
import {
  type CloudAction,
  type CloudWorkspaceController,
  createCloudWorkspace,
} from "#src/lib/workspace/cloud/cloud-workspace.ts";
import "./cloud-workspace.css";

interface CloudWorkspaceButtonProps {
  readonly projectId: string;
  /** The room's revision, which a new computer starts from. */
  readonly projectRevision: number;
}

/** The member's private cloud computer. Nothing carries over to another account or project. */
export function CloudWorkspaceSection({
  accountId,
  ...props
}: CloudWorkspaceButtonProps & {accountId: string}) {
  return <CloudWorkspaceButton key={`${accountId}:${props.projectId}`} {...props} />;
}

function CloudWorkspaceButton({projectId, projectRevision}: CloudWorkspaceButtonProps) {
  const [cloud] = useState(() => createCloudWorkspace(projectId));
  const {status, open} = useStore(cloud.state);
  useEffect(() => cloud.start(), [cloud]);
  if (!status || !(status.enabled || status.workspace || open)) return null;
  return (
    <>
      <IconButton
        label="Your cloud workspace"
        title="Your private cloud workspace"
        aria-haspopup="dialog"
        onClick={() => cloud.setOpen(true)}
      >
        <Cloud size={16} />
      </IconButton>
      {open && (
        <Modal title="Your cloud workspace" onClose={() => cloud.setOpen(false)}>
          <CloudDetails cloud={cloud} status={status} projectRevision={projectRevision} />
        </Modal>
      )}
    </>
  );
}

interface CloudProps {
  readonly cloud: CloudWorkspaceController;
  readonly status: CloudWorkspaceStatus;
  readonly projectRevision: number;
}

const isSettled = (workspace: CloudWorkspace | null | undefined) =>
  workspace?.state === "ready" || workspace?.state === "suspended";

function CloudDetails({cloud, status, projectRevision}: CloudProps) {
  const {busy, error, downloadNote, confirmingDelete} = useStore(cloud.state);
  const {workspace, idleMinutes} = status;
  const retention = workspace?.retention ?? status.retention;
  const restorePause = workspace && describeRestorePause(workspace);
  const exportRefusal = status.export?.enabled === false && status.export.reason;

  return (
    <div className="cloud-workspace">
      <strong className="cloud-privacy">
        <Lock size={14} aria-hidden="true" />
        Private to your account
      </strong>
      <p>
        Your own cloud computer, starting from this project’s files. Saved work stays with this workspace when
        the computer is suspended.
      </p>
      <p>
        Computers save and suspend {idleMinutes === undefined ? "when idle" : `after ${idleMinutes} minutes`}.
        Restoring opens the saved files on a fresh computer.
      </p>
      {retention && <p>{describeRetention(retention)}</p>}
      {workspace && <ComputerStatus workspace={workspace} />}
      {restorePause && <Notice kind="warning">{restorePause}</Notice>}
      {workspace?.error && <ErrorLine>{workspace.error}</ErrorLine>}
      {error && <ErrorLine>{error}</ErrorLine>}
      <fieldset className="cloud-actions" disabled={busy !== null}>
        <CloudActions cloud={cloud} status={status} projectRevision={projectRevision} />
      </fieldset>
      {busy === "download" && (
        <StatusLine>Reading files from your computer. Nothing on it changes.</StatusLine>
      )}
      {downloadNote && <StatusLine kind="success">{downloadNote}</StatusLine>}
      {exportRefusal && !restorePause && isSettled(workspace) && <p>{exportRefusal}</p>}
      {confirmingDelete && workspace && (
        <div className="cloud-delete">
          Delete this private computer and all its saved checkpoints? The shared project stays available.
          <div className="cloud-actions">
            <Button kind="danger" disabled={busy !== null} onClick={() => cloud.act(workspace, "delete")}>
              Delete computer and saved work
            </Button>
            <Button autoFocus onClick={() => cloud.state.patch({confirmingDelete: false})}>
              Keep workspace
            </Button>
          </div>
        </div>
      )}
      <small>
        This preview manages saved computers. AI sessions and browser controls are coming in the next phase.
      </small>
    </div>
  );
}

function ComputerStatus({workspace}: {workspace: CloudWorkspace}) {
  const expiry = describeExpiry(workspace);
  const isChanging = ["starting", "saving", "deleting"].includes(workspace.state);
  return (
    <div className="cloud-status" role="status">
      {isChanging ? <Spinner /> : <Monitor size={16} aria-hidden="true" />}
      <strong>{cloudStateLabel(workspace)}</strong>
      <small>{describeSaves(workspace)}</small>
      {expiry && <small>{expiry}</small>}
    </div>
  );
}

/** The action that moves the computer on from its state, if any. */
function mainAction({
  state,
  lastSavedAt,
  canRetry,
}: CloudWorkspace): {action: CloudAction; label: string} | null {
  if (state === "suspended")
    return {action: "start", label: lastSavedAt ? "Restore workspace" : "Reopen project snapshot"};
  if (state === "ready") return {action: "suspend", label: "Save and suspend"};
  return state === "recovery-required" && canRetry ? {action: "retry", label: "Retry recovery"} : null;
}

function CloudActions({cloud, status, projectRevision}: CloudProps) {
  const busy = useStore(cloud.state, state => state.busy);
  const hasPendingRequest = useStore(cloud.pending, Boolean);
  const {workspace} = status;
  const refresh = <Button onClick={cloud.refresh}>Refresh</Button>;

  if (hasPendingRequest || !workspace || workspace.state === "deleted")
    return (
      <>
        {hasPendingRequest ? (
          <Button kind="primary" busy={busy !== null && "Checking request…"} onClick={cloud.retryPending}>
            Retry the same request
          </Button>
        ) : (
          <Button kind="primary" onClick={() => cloud.create(projectRevision)}>
            Create my cloud workspace
          </Button>
        )}
        {refresh}
      </>
    );

  const main = mainAction(workspace);
  return (
    <>
      {main && (
        <Button kind="primary" onClick={() => cloud.act(workspace, main.action)}>
          {main.label}
        </Button>
      )}
      {workspace.state === "ready" && status.export?.enabled && (
        <Button
          busy={busy === "download" && "Preparing download…"}
          onClick={() => cloud.exportCloudWorkspace(workspace)}
        >
          Download files
        </Button>
      )}
      {isSettled(workspace) && (
        <Button kind="danger" onClick={() => cloud.state.patch({confirmingDelete: true})}>
          Delete workspace
        </Button>
      )}
      {refresh}
    </>
  );
}
