import {FileText} from "lucide-react";
import type {ReactNode} from "react";
import {type LocalFileSharingState, scopeKey} from "#shared/bridge/device.ts";
import {classNames} from "../kit/class-names.ts";
import {ErrorLine} from "../kit/controls.tsx";
import {AnchoredPopover} from "../kit/pickers/anchored-popover.tsx";
import {bridge} from "../lib/bridge.ts";
import {
  type LocalFileBridge,
  type LocalFileSession,
  offersLocalFiles,
  useLocalFileAccess,
} from "../lib/device/use-local-file-access.ts";
import {countText} from "../lib/text/text-limits.ts";
import "./local-file-access-control.css";

/** The "Local files" switch of one session. */
export function LocalFileAccessControl(session: LocalFileSession) {
  const shell = bridge();
  const key = scopeKey(session);
  if (offersLocalFiles(shell)) return <SessionAccess key={key} shell={shell} session={session} />;

  return (
    <AccessPopover key={key} label="Local files unavailable">
      <p>
        {shell
          ? "Install the desktop update to share local files."
          : "Open this session in the Lumora desktop app to share local files."}
      </p>
    </AccessPopover>
  );
}

interface AccessPopoverProps {
  readonly label: string;
  /** Undefined while it is not known. */
  readonly allowed?: boolean;
  readonly children: ReactNode;
}

function AccessPopover({label, allowed, children}: AccessPopoverProps) {
  return (
    <AnchoredPopover
      title="Local file access"
      label={label}
      className="local-file-popover"
      triggerClassName={classNames("popover-row local-file-toggle", allowed && "is-allowed")}
      trigger={
        <>
          <FileText size={15} aria-hidden="true" />
          Local files
          <span className={classNames("tag local-file-mark", allowed && "success")}>
            {allowed === undefined ? "?" : allowed ? "On" : "Off"}
          </span>
        </>
      }
    >
      {children}
    </AnchoredPopover>
  );
}

const stateWord = (value: LocalFileSharingState | undefined) => (value?.allowed ? "allowed" : "off");

function SessionAccess({
  shell,
  session,
}: {
  readonly shell: LocalFileBridge;
  readonly session: LocalFileSession;
}) {
  const {value, check, busy, note, setAllowed} = useLocalFileAccess(shell, session);
  const summary = {checking: "checking access", unavailable: "access unavailable", ready: stateWord(value)}[
    check
  ];

  return (
    <AccessPopover label={`Local files ${summary}`} allowed={check === "ready" ? value?.allowed : undefined}>
      <label className="local-file-choice">
        <input
          type="checkbox"
          aria-label="Allow local files for this session"
          data-popover-autofocus
          checked={value?.allowed ?? false}
          disabled={session.disabled || !value}
          // Not `disabled`, which would drop the keyboard focus. Changes are ignored while one is being saved.
          aria-disabled={busy || undefined}
          onChange={event => setAllowed(event.target.checked)}
        />
        Allow local files
        <small>For this session</small>
      </label>
      <p>
        The agent can request files from this Mac, including outside this project, without asking each time.
        Temporary copies are deleted after use.
      </p>
      <p>
        {value?.persistent && "Your choice is remembered for this session on this Mac. "}
        Keep Lumora open while files are shared.
      </p>
      {session.disabled && <p>Only the session owner can enable this.</p>}
      {check === "checking" && <p role="status">Checking access…</p>}
      {check === "unavailable" && (
        <p role="status">
          Access could not be checked. {value ? `Last confirmed: ${stateWord(value)}.` : "Reconnecting…"}
        </p>
      )}
      {value && value.transferred > 0 && <p role="status">{countText(value.transferred, "file")} shared</p>}
      {note && <ErrorLine>{note}</ErrorLine>}
    </AccessPopover>
  );
}
