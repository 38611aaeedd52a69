/*
 * Lists signup invitations with their status and offers a two-step revoke for the pending ones.
 * Status is worked out on each render from the given time, so a row can change without a new list.
 * The only local state is which row is asking for confirmation; the revocation itself leaves
 * through onRevoke.
 */
import {useState} from "react";
import {Button} from "#src/kit/controls.tsx";
import {INVITATION_CARD_STATUS_LABELS} from "#src/lib/people/invitations/invitation-codes.ts";
import {effectiveStatus, type SignupInvitation} from "#src/lib/people/invitations/signup-invitations.ts";
import {formatMonthDay} from "#src/lib/text/time.ts";

/**
 * Takes over the card's labels but sets its own text for pending. The spread has to come first, or
 * a pending label from the card would win.
 */
const INVITATION_HISTORY_STATUS_LABELS = {...INVITATION_CARD_STATUS_LABELS, pending: "Pending"};

export interface InvitationHistoryProps {
  readonly invitations: readonly SignupInvitation[];
  /**
   * The time each status is judged against. The parent has to keep it moving for rows to change
   * while the list stays open.
   */
  readonly now: number;
  readonly disabled: boolean;
  readonly onRevoke: (id: string) => void;
}

export function InvitationHistory({invitations, now, disabled, onRevoke}: InvitationHistoryProps) {
  // Holds a single id, so at most one row asks at a time: pressing Revoke on a second row moves
  // the question there. Null means that no row is asking. The id may outlast the revocation, since
  // the confirmation also requires a pending status.
  const [confirmingId, setConfirmingId] = useState<string | null>(null);
  return (
    <div className="settings-stack invitation-history">
      <h3>Your invitations</h3>
      <ul className="settings-list small-buttons" aria-label="Your invitations">
        {invitations.map(invitation => {
          const {id, mark, note, refunded, createdAt} = invitation;
          // Gates both the Revoke button and the confirmation. Once the status is no longer
          // pending, both disappear, even if the question was open at that moment.
          const status = effectiveStatus(invitation, now);
          return (
            <li key={id}>
              <div className="settings-row-text">
                <span>
                  <strong>{mark.toUpperCase()}</strong>{" "}
                  <span className={status === "accepted" ? "tag success" : "tag"}>
                    {INVITATION_HISTORY_STATUS_LABELS[status]}
                  </span>{" "}
                  {formatMonthDay(createdAt)}
                </span>
                {note && <span>{note}</span>}
                {refunded && <span className="hint">1 invitation returned</span>}
              </div>
              {status === "pending" && (
                <Button
                  aria-label={`Revoke invitation ${mark}`}
                  disabled={disabled}
                  onClick={() => setConfirmingId(id)}
                >
                  Revoke
                </Button>
              )}
              {status === "pending" && id === confirmingId && (
                <div className="settings-actions revoke-confirmation">
                  <p>Your friend will no longer be able to use this link.</p>
                  <Button kind="danger" disabled={disabled} onClick={() => onRevoke(id)}>
                    Revoke link
                  </Button>
                  <Button autoFocus disabled={disabled} onClick={() => setConfirmingId(null)}>
                    Keep invitation
                  </Button>
                </div>
              )}
            </li>
          );
        })}
      </ul>
    </div>
  );
}
