import {useEffect, useEffectEvent, useState} from "react";
import {fieldOf, textOf} from "#shared/service/fields.ts";
import {Button, ErrorLine, StatusLine} from "../kit/controls.tsx";
import {useNow} from "../kit/hooks/use-now.ts";
import {api, errorText} from "../lib/api.ts";
import {type CardInvitation, SignupInvitationCard} from "./signup-invitation-card.tsx";

const NOT_OPENED = "This invitation could not be opened. Try again.";

interface Loaded {
  readonly invitation?: CardInvitation;
  readonly error?: string;
}

function readInvitation(answer: unknown): CardInvitation {
  const inviter = fieldOf(answer, "inviter");
  return {
    inviter: {
      id: textOf(inviter, "id") ?? "",
      name: textOf(inviter, "name") ?? "",
      image: textOf(inviter, "image"),
    },
    note: textOf(answer, "note"),
    mark: textOf(answer, "mark"),
    expiresAt: Number(fieldOf(answer, "expiresAt")),
  };
}

export interface AccessInvitationPreviewProps {
  readonly code: string;
  /** Told whether the invitation can be used right now. */
  readonly onValidation: (isValid: boolean) => void;
}

/** Shows who invites a new member, or why the invitation cannot be used. */
export function AccessInvitationPreview({code, onValidation}: AccessInvitationPreviewProps) {
  const [{invitation, error}, setLoaded] = useState<Loaded>({});
  const [attempt, setAttempt] = useState(0);
  const now = useNow(invitation !== undefined);
  const isExpired = invitation !== undefined && Number(invitation.expiresAt) <= now;
  const isValid = invitation !== undefined && !isExpired;

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new attempt loads again
  useEffect(() => {
    const stop = new AbortController();
    setLoaded({});
    api("/access/preview", {method: "POST", body: {code}, signal: stop.signal}).then(
      answer => setLoaded({invitation: readInvitation(answer)}),
      (failure: unknown) => {
        if (!stop.signal.aborted) setLoaded({error: errorText(failure, NOT_OPENED)});
      },
    );
    return () => stop.abort();
  }, [code, attempt]);

  const report = useEffectEvent(onValidation);
  useEffect(() => {
    report(isValid);
    return () => report(false);
  }, [isValid]);

  if (error)
    return (
      <div className="invitation-failure">
        <ErrorLine>{error}</ErrorLine>
        <Button onClick={() => setAttempt(attempt + 1)}>Retry invitation</Button>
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
