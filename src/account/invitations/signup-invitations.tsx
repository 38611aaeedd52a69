/*
 * Shows the invitation balance, creates signup links and lists the earlier ones. The hook, given
 * the session token, supplies the list, the newly created invitation, the running activity and the
 * outcome messages, while the note is the only input held here. Submitting hands the note to
 * create, and once there is a created invitation its card and link replace the draft card. A
 * shared clock value lets that card and the history update their status over time.
 */
import {RefreshCw} from "lucide-react";
import {type FormEvent, useId, useState} from "react";
import type {AccountSession, AccountUser} from "#shared/service/records.ts";
import {Button, ErrorLine, IconButton, Notice, StatusLine} from "#src/kit/controls.tsx";
import {useNow} from "#src/kit/hooks/use-now.ts";
import {tryInvitationLink} from "#src/lib/people/invitations/invitation-links.ts";
import {
  effectiveStatus,
  type SignupInvitation,
  useSignupInvitations,
} from "#src/lib/people/invitations/signup-invitations.ts";
import {countText} from "#src/lib/text/text-limits.ts";
import {InvitationLinkField} from "#src/people/invitations/invitation-controls.tsx";
import {SignupInvitationCard} from "#src/sign-in/signup-invitation-card.tsx";
import {SettingsSection} from "../settings-section.tsx";
import {InvitationHistory} from "./invitation-history.tsx";
import "./signup-invitations.css";

/**
 * Limits the textarea and appears in its counter. Both count UTF-16 units, so they agree with each
 * other, but many emoji take 2 of the 240.
 */
const NOTE_MAX = 240;
/**
 * The interval of the clock, 30 seconds. A status on screen can therefore lag behind the real
 * expiry by about that long.
 */
const EXPIRY_CHECK_MS = 30_000;

/**
 * The keys have to match the hook's activity values, since the running activity is used directly
 * to look up its text.
 */
const ACTIVITY_LABELS = {
  create: "Creating invitation…",
  copy: "Copying invitation…",
  revoke: "Revoking invitation…",
  refresh: "Refreshing invitations…",
};

/** The "Invitations" tab: spends credits on links that let a friend sign up. Key it by the account's token. */
export function SignupInvitations({account: {user, token}}: {readonly account: AccountSession}) {
  const invitations = useSignupInvitations(token);
  const {list, loading, created, activity, mustRetry, success, error} = invitations;
  const [note, setNote] = useState("");
  const noteId = useId();
  // One time value serves both the created card and the history, so the same invitation cannot
  // show as pending in one and expired in the other.
  const now = useNow(true, EXPIRY_CHECK_MS);
  // Activity is null at rest. While one runs, the note, submit, copy, refresh and revoke controls
  // are all disabled, so a second action cannot be started from here.
  const busy = activity !== null;
  // A list that has not loaded counts as 0 credits, which keeps creation blocked until the balance
  // is known. The notice about having none left also checks for the list, so it does not show
  // while loading.
  const hasCredit = (list?.credits ?? 0) >= 1;
  // A retry has to repeat the unconfirmed request with the same details. The note is therefore
  // locked while mustRetry is set, and the button works even at 0 credits, because the first
  // attempt may already have spent the last one.
  const submitLabel = mustRetry ? "Retry invitation" : "Create invitation link";

  // Without preventDefault the browser would submit the form itself and reload the page. The note
  // goes out as typed, although the draft card shows it trimmed. Emptying the field is passed to
  // create as a callback instead of being done here, because a retry needs the same text.
  const submit = (event: FormEvent) => {
    event.preventDefault();
    void invitations.create(note, () => setNote(""));
  };

  const refreshButton = (
    <IconButton label="Refresh invitation balance" disabled={loading || busy} onClick={invitations.refresh}>
      <RefreshCw size={16} />
    </IconButton>
  );

  return (
    <SettingsSection label="Your signup invitations" title="Bring your people" aside={refreshButton}>
      <p className="settings-text">Give a friend their own way into Lumora.</p>
      {loading && <StatusLine kind="busy">Loading your invitations…</StatusLine>}
      {list && (
        <div className="settings-well invitation-balance">
          <strong>{countText(list.credits, "invitation")} available</strong>
          <p className="settings-text">
            You start with 5. Each new friend who verifies their email earns you 5 more.
          </p>
        </div>
      )}
      <div className="invitation-composer">
        {created ? (
          <CreatedInvitation
            invitation={{...created, status: effectiveStatus(created, now)}}
            inviter={user}
            disabled={busy}
            onCopy={invitations.copyLink}
          />
        ) : (
          <SignupInvitationCard draft compact invitation={{inviter: user, note: note.trim()}} />
        )}
        <form className="settings-stack" onSubmit={submit}>
          <div className="field">
            <div className="field-label">
              <label htmlFor={noteId}>A note for your friend</label>
              <span>Optional</span>
              <span className="field-count">
                {note.length}/{NOTE_MAX}
              </span>
            </div>
            <textarea
              id={noteId}
              rows={3}
              maxLength={NOTE_MAX}
              placeholder="I saved you a seat. Let’s build something."
              disabled={busy || mustRetry}
              value={note}
              onChange={event => setNote(event.target.value)}
            />
          </div>
          <p className="hint">
            Creating a link uses 1 invitation. Unused revoked or expired links return that invitation. Your
            tobble and note stay with this invitation.
          </p>
          {mustRetry && (
            <Notice kind="warning">
              We could not confirm the last request. Retry it with the same details so you are not charged
              another invitation.
            </Notice>
          )}
          {list && !hasCredit && !mustRetry && (
            <Notice>
              Your invitations are out with friends. A new friend’s verified signup gives you 5 more.
            </Notice>
          )}
          <Button
            type="submit"
            kind="primary"
            disabled={loading || busy || !(mustRetry || hasCredit)}
            busy={activity === "create" && submitLabel}
          >
            {submitLabel}
          </Button>
        </form>
      </div>
      {list && list.invitations.length > 0 && (
        <InvitationHistory
          invitations={list.invitations}
          now={now}
          disabled={busy}
          onRevoke={invitations.revoke}
        />
      )}
      <div className="invitation-outcome">
        {activity && <StatusLine kind="busy">{ACTIVITY_LABELS[activity]}</StatusLine>}
        {success && <StatusLine kind="success">{success}</StatusLine>}
        {error && <ErrorLine>{error}</ErrorLine>}
      </div>
    </SettingsSection>
  );
}

interface CreatedInvitationProps {
  /**
   * The status must already be brought up to date by the parent, which overwrites it with
   * effectiveStatus for the current time. This component reads it without checking the clock.
   */
  readonly invitation: SignupInvitation;
  readonly inviter: AccountUser;
  readonly disabled: boolean;
  readonly onCopy: (link: string) => void;
}

/**
 * Offers the link for copying only while the invitation is pending. With any other status, the
 * link field and a link error are both left out, and the hint names the status instead, for
 * example "This link is expired and can no longer be used."
 */
function CreatedInvitation({invitation, inviter, disabled, onCopy}: CreatedInvitationProps) {
  // Turning the code into a link can fail. The error is then shown in place of the field, and the
  // rest of the card still renders.
  const {link, error} = tryInvitationLink(invitation.code);
  const isPending = invitation.status === "pending";
  return (
    <div className="settings-stack">
      {isPending && error && <ErrorLine>{error}</ErrorLine>}
      {isPending && link && (
        <InvitationLinkField
          link={link}
          copyLabel="Copy signup invitation link"
          disabled={disabled}
          onCopy={() => onCopy(link)}
        />
      )}
      <p className="hint">
        {isPending
          ? "Copy this link before leaving this screen. Keep it between you and your friend."
          : `This link is ${invitation.status} and can no longer be used.`}
      </p>
      <SignupInvitationCard compact invitation={{...invitation, inviter}} />
    </div>
  );
}
