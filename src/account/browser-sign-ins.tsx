import {Globe} from "lucide-react";
import {Button, EmptyNote, Notice, StatusLine, TextButton} from "../kit/controls.tsx";
import {type BrowserSignIn, useBrowserSignIns} from "../lib/account/browser-sign-ins.ts";
import {formatShortDate} from "../lib/text/time.ts";

const usageText = ({lastUsedAt, createdAt}: BrowserSignIn) =>
  lastUsedAt
    ? `Last used ${formatShortDate(lastUsedAt)}`
    : `Saved ${formatShortDate(createdAt)} · not used yet`;

export function BrowserSignIns() {
  const {signIns, error, reload, remove} = useBrowserSignIns();
  return (
    <div className="settings-stack">
      <p className="settings-text">
        Agents you run can browse these sites as you. Used only in projects you haven’t shared.
      </p>
      {!signIns && !error && <StatusLine kind="busy">Loading your sign-ins…</StatusLine>}
      {signIns?.length === 0 && (
        <EmptyNote>No saved sign-ins. Agents ask you to sign in when a site needs it.</EmptyNote>
      )}
      {signIns && signIns.length > 0 && (
        <ul className="settings-list small-buttons">
          {signIns.map(signIn => (
            <li key={signIn.id}>
              <Globe size={20} aria-hidden="true" />
              <div className="settings-row-text">
                <span>
                  <strong>{signIn.site}</strong> {signIn.signedOut && <span className="tag">Signed out</span>}
                </span>
                {usageText(signIn)}
              </div>
              <Button aria-label={`Remove ${signIn.site} sign-in`} onClick={() => remove(signIn)}>
                Remove
              </Button>
            </li>
          ))}
        </ul>
      )}
      {error && (
        <Notice kind="error" action={!signIns && <TextButton onClick={reload}>Retry</TextButton>}>
          {error}
        </Notice>
      )}
    </div>
  );
}
