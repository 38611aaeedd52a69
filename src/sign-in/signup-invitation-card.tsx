import {Check, Clock, Ticket} from "lucide-react";
import {isFiniteNumber} from "#shared/service/fields.ts";
import {
  INVITATION_CARD_STATUS_LABELS,
  type InvitationStatus,
} from "../lib/people/invitations/invitation-codes.ts";
import {formatTime} from "../lib/text/time.ts";
import {Avatar} from "../people/avatar.tsx";
import {TobbleMark} from "../people/emblems/tobble-mark.tsx";
import "./signup-invitation-card.css";

/** The fields of a signup invitation that the card displays. */
export interface CardInvitation {
  readonly inviter: {readonly id: string; readonly name: string; readonly image?: string | null};
  readonly note?: string | null;
  readonly mark?: string | null;
  /** Epoch milliseconds. No date is shown unless it is positive. */
  readonly expiresAt?: number | null;
  readonly status?: InvitationStatus;
}

export interface SignupInvitationCardProps {
  readonly invitation: CardInvitation;
  /** Renders the inviter's preview of an unsent invitation. */
  readonly draft?: boolean;
  readonly compact?: boolean;
}

export function SignupInvitationCard({
  invitation,
  draft = false,
  compact = false,
}: SignupInvitationCardProps) {
  const {inviter, note, mark, expiresAt} = invitation;
  const name = inviter.name.trim() || "A friend";
  const expiry = isFiniteNumber(expiresAt) && expiresAt > 0 ? new Date(expiresAt) : null;
  const isExpired = expiry !== null && expiry.getTime() <= Date.now();
  const status = invitation.status === "pending" && isExpired ? "expired" : invitation.status;
  return (
    <section
      className={compact ? "invitation-card compact" : "invitation-card"}
      aria-label={draft ? "Your invitation preview" : `Invitation from ${name}`}
      data-status={status ?? "pending"}
    >
      <header>
        <TobbleMark small />
        <strong>Lumora</strong>
        <span>{draft ? "Preview" : mark ? `Invite · ${mark.toUpperCase()}` : "Your invitation"}</span>
      </header>
      <div className="invitation-body">
        <Avatar member={{...inviter, name}} />
        <p>A seat saved for you</p>
        <h2>{name} invites you in.</h2>
        <p>Bring your ideas. Build in good company.</p>
        {note && <blockquote>{note}</blockquote>}
      </div>
      <footer>
        <span>
          {status === "accepted" ? (
            <Check size={15} />
          ) : status === "expired" ? (
            <Clock size={15} />
          ) : (
            <Ticket size={15} />
          )}
          {status ? INVITATION_CARD_STATUS_LABELS[status] : "For one new friend"}
        </span>
        {expiry && (
          <span>
            {isExpired ? "Expired" : "Expires"}{" "}
            <time dateTime={expiry.toISOString()}>
              {formatTime(expiry, {month: "short", day: "numeric", year: "numeric"})}
            </time>
          </span>
        )}
      </footer>
    </section>
  );
}
