import {LogOut, Monitor, Smartphone} from "lucide-react";
import {Button, IconButton, StatusLine} from "../kit/controls.tsx";
import {type DeviceSession, isMobileAgent, sessionLabel} from "../lib/account/device-sessions.ts";
import {native} from "../lib/bridge.ts";
import {formatMonthDay} from "../lib/text/time.ts";

export interface DeviceSessionsProps {
  readonly sessions: readonly DeviceSession[];
  readonly currentToken: string;
  readonly loading: boolean;
  readonly disabled: boolean;
  readonly onRevoke: (session: DeviceSession) => void;
  readonly onRevokeOthers: () => void;
}

/** The places where the account is signed in. */
export function DeviceSessions(props: DeviceSessionsProps) {
  const {sessions, currentToken, loading, disabled, onRevoke, onRevokeOthers} = props;

  const rows = sessions.map(session => {
    const isCurrent = session.token === currentToken;
    const label = sessionLabel(session.userAgent, isCurrent && native);
    const Icon = isMobileAgent(session.userAgent) ? Smartphone : Monitor;
    return (
      <li key={session.id}>
        <Icon size={20} aria-hidden="true" />
        <div className="settings-row-text">
          <span>
            <strong>{label}</strong> {isCurrent && <span className="tag">This device</span>}
          </span>
          Signed in {formatMonthDay(session.createdAt)}
        </div>
        {!isCurrent && (
          <IconButton
            label={`Sign out ${label} session`}
            disabled={disabled}
            onClick={() => onRevoke(session)}
          >
            <LogOut size={16} />
          </IconButton>
        )}
      </li>
    );
  });

  return (
    <div className="settings-stack">
      <p className="settings-text">Places where you’re signed in. Sign out any session you no longer need.</p>
      {loading ? (
        <StatusLine kind="busy">Loading your sessions…</StatusLine>
      ) : (
        rows.length > 0 && <ul className="settings-list small-buttons">{rows}</ul>
      )}
      {sessions.some(({token}) => token !== currentToken) && (
        <div className="settings-actions">
          <Button kind="danger" disabled={disabled || loading} onClick={onRevokeOthers}>
            Sign out other sessions
          </Button>
        </div>
      )}
    </div>
  );
}
