import {useEffect, useEffectEvent} from "react";
import * as z from "zod/mini";
import {epochMs, id, lenient, lenientString, stringOrEmpty, withFallback} from "#shared/service/lenient.ts";
import {Button, ErrorLine, StatusLine} from "../kit/controls.tsx";
import {useNow} from "../kit/hooks/use-now.ts";
import {api, errorText} from "../lib/service/api.ts";
import {useResource} from "../lib/state/use-resource.ts";
import {SignupInvitationCard} from "./signup-invitation-card.tsx";

const NOT_OPENED = "This invitation could not be opened. Try again.";

const previewSchema = z.object({
  inviter: withFallback(
    z.object({
      id: withFallback(id, ""),
      name: stringOrEmpty,
      image: lenientString,
    }),
    {id: "", name: ""},
  ),
  note: lenientString,
  mark: lenientString,
  expiresAt: lenient(epochMs),
});

export interface AccessInvitationPreviewProps {
  readonly code: string;
  /** Called whenever the invitation becomes usable or unusable. */
  readonly onValidation: (isValid: boolean) => void;
}

/** Shows who invites a new member, or why the invitation cannot be used. */
export function AccessInvitationPreview({code, onValidation}: AccessInvitationPreviewProps) {
  const preview = useResource([code], signal =>
    api("/access/preview", {method: "POST", body: {code}, schema: previewSchema, signal}),
  );
  const invitation = preview.data;
  const now = useNow(invitation !== undefined);
  const isExpired = invitation !== undefined && Number(invitation.expiresAt) <= now;
  const isValid = invitation !== undefined && !isExpired;

  const report = useEffectEvent(onValidation);
  useEffect(() => {
    report(isValid);
    return () => report(false);
  }, [isValid]);

  if (preview.error && !preview.refreshing)
    return (
      <div className="invitation-failure">
        <ErrorLine>{errorText(preview.error, NOT_OPENED)}</ErrorLine>
        <Button onClick={preview.reload}>Retry invitation</Button>
      </div>
    );
  if (!invitation) return <StatusLine kind="busy">Opening your invitation…</StatusLine>;
  return (
    <>
      <SignupInvitationCard invitation={{...invitation, status: isExpired ? "expired" : "pending"}} />
      {isExpired && <ErrorLine>This invitation expired. Ask your friend for a new link.</ErrorLine>}
    </>
  );
}
