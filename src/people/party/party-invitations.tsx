import {Link, UserPlus} from "lucide-react";
import type {FormEvent} from "react";
import {Button, ErrorLine, Field, Notice, Spinner, TextButton} from "#src/kit/controls.tsx";
import {tryInvitationLink} from "#src/lib/people/invitations/invitation-links.ts";
import {useInvitationQr} from "#src/lib/people/invitations/invitation-qr.ts";
import {invitationEndText, type PartyController} from "#src/lib/people/party/party-controller.ts";
import type {PartyInvitation} from "#src/lib/people/party/party-records.ts";
import {isLocalDevelopmentServer} from "#src/lib/service/addresses.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {formatTime} from "#src/lib/text/time.ts";
import {
  DEVELOPMENT_LINK_NOTE,
  InvitationLinkField,
  ShareButtons,
} from "#src/people/invitations/invitation-controls.tsx";
import {Avatar} from "../avatar.tsx";
import {BackButton} from "./back-button.tsx";

const INVITATION_MAX_CHARS = 2048;
const QR_STYLE = {sizePx: 320, dark: "#400000"};

interface ViewProps {
  readonly party: PartyController;
}

/** Reviews a friend's invitation, then confirms joining. */
export function AcceptView({party}: ViewProps) {
  const {preview, invitationInput, busy, live} = useStore(party.store);
  const review = (event: FormEvent) => {
    event.preventDefault();
    void party.reviewInvitation();
  };

  return (
    <>
      <BackButton onClick={party.backToParty}>Back to party</BackButton>
      <h3 className="party-title">Join a friend’s party</h3>
      {preview ? (
        <div className="party-card party-preview">
          <Avatar member={preview.person} />
          <h3>Build alongside {preview.person.name}</h3>
          <p className="party-text">
            You’ll see when each other is here and can watch projects explicitly shared with your party. Your
            private projects stay private.
          </p>
          <Button kind="primary" disabled={busy || !live} onClick={() => party.acceptInvitation(preview)}>
            {busy ? <Spinner /> : <UserPlus size={16} />}
            Join {preview.person.name}’s party
          </Button>
          <TextButton onClick={() => party.store.patch({preview: null})}>Use another invitation</TextButton>
        </div>
      ) : (
        <form className="party-section" onSubmit={review}>
          <p className="party-text">Paste a party link from a friend. You’ll confirm before joining.</p>
          <Field
            label="Party invitation"
            placeholder="Paste a party link"
            maxLength={INVITATION_MAX_CHARS}
            autoComplete="off"
            spellCheck={false}
            required
            value={invitationInput}
            onValue={value => party.store.patch({invitationInput: value})}
          />
          <Button type="submit" kind="primary" disabled={busy || !live || !invitationInput.trim()}>
            Review invitation
          </Button>
        </form>
      )}
    </>
  );
}

/** Creates, shares and revokes the user's own invitations. */
export function InviteView({party}: ViewProps) {
  const {createdInvitation, partyState, busy, live} = useStore(party.store);
  const others = partyState.invitations.filter(
    invitation => invitation.id !== createdInvitation?.id && !invitationEndText(invitation),
  );

  return (
    <>
      <BackButton onClick={party.backToParty}>Back to party</BackButton>
      <div className="party-section">
        <h3 className="party-title">Invite a friend</h3>
        <p className="party-text">
          Different projects. Same party. Your friend can see projects you choose to share, and invite you to
          theirs.
        </p>
      </div>
      {createdInvitation ? (
        <CreatedInvitation party={party} invitation={createdInvitation} busy={busy} />
      ) : (
        <Button kind="primary" disabled={busy || !live} onClick={party.createInvitation}>
          <Link size={16} />
          Create invitation link
        </Button>
      )}
      {others.length > 0 && (
        <section className="party-section">
          <h3 className="party-heading">Other active invitations</h3>
          <ul className="party-list">
            {others.map(({id, createdAt}) => (
              <li key={id} className="party-split">
                <span>Created {formatTime(createdAt, {})}</span>
                <TextButton disabled={busy} onClick={() => party.revokeInvitation(id)}>
                  Revoke
                </TextButton>
              </li>
            ))}
          </ul>
        </section>
      )}
    </>
  );
}

interface CreatedInvitationProps extends ViewProps {
  readonly invitation: PartyInvitation;
  readonly busy: boolean;
}

function CreatedInvitation({party, invitation: {id, code, expiresAt}, busy}: CreatedInvitationProps) {
  const {link, error} = tryInvitationLink(code);
  const qrImage = useInvitationQr(link, QR_STYLE).data;

  return (
    <div className="party-section">
      {error ? (
        <ErrorLine>{error}</ErrorLine>
      ) : (
        <>
          <InvitationLinkField
            label="Party invitation link"
            link={link}
            copyLabel="Copy party invitation"
            onCopy={() => party.copyInvitation(link)}
          />
          <ShareButtons
            disabled={busy || isLocalDevelopmentServer}
            onShare={channel => party.shareInvitation(channel, code)}
          />
        </>
      )}
      {isLocalDevelopmentServer && <Notice>{DEVELOPMENT_LINK_NOTE}</Notice>}
      <div className="party-card party-qr">
        {qrImage && <img src={qrImage} width={160} height={160} alt="QR code for your party invitation" />}
        <p className="hint">
          One person can use this link.{expiresAt !== undefined && ` Expires ${formatTime(expiresAt, {})}.`}
        </p>
        <TextButton disabled={busy} onClick={() => party.revokeInvitation(id)}>
          Revoke this link
        </TextButton>
      </div>
    </div>
  );
}
