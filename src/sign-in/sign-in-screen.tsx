import {type FormEvent, useEffect, useRef, useState} from "react";
import type {MagicLinkMetadata} from "#shared/bridge/account.ts";
import {Button, ErrorLine, Field, Notice, StatusLine, TextButton} from "../kit/controls.tsx";
import {useFocusWhenEnabled} from "../kit/hooks/use-focus-when-enabled.ts";
import {useNow} from "../kit/hooks/use-now.ts";
import {isCoarsePointer} from "../lib/focus.ts";
import {isAccessCode} from "../lib/people/invitations/invitation-codes.ts";
import {accountErrorText} from "../lib/service/api.ts";
import {useAction} from "../lib/service/use-action.ts";
import {EMAIL_MAX_LENGTH} from "../lib/sign-in/pending-sign-in.ts";
import {WelcomeCube} from "../people/emblems/emblem-variants.tsx";
import {AccessInvitationPreview} from "./access-invitation-preview.tsx";
import {deliveryText, openLinkText, resentText, screenText} from "./sign-in-texts.tsx";
import {StartScreen, WELCOME_SEED} from "./start-screen.tsx";
import {useEmailDelivery, useInvitedProject, useSignupMode} from "./use-service-config.ts";
import type {RelayState} from "./use-sign-in.ts";
import "./sign-in.css";

const RESEND_AFTER_MS = 30_000;

export interface SignInScreenProps {
  readonly invite: string;
  readonly notice: string;
  readonly isInterrupted: boolean;
  readonly relay: RelayState | null;
  readonly onDismissRelay: () => void;
  readonly pending: MagicLinkMetadata | null;
  readonly completing: boolean;
  readonly completionError: string;
  readonly onRequestLink: (email: string) => Promise<void>;
  readonly onChangeEmail: () => Promise<void>;
  readonly onRetryCompletion: () => void;
  readonly onDismissInvite: () => void;
}

/** The email form, then the waiting state for the sign-in link. */
export function SignInScreen(props: SignInScreenProps) {
  const {invite, isInterrupted, relay, pending, completing, completionError} = props;
  const [email, setEmail] = useState("");
  const [success, setSuccess] = useState("");
  const [isInvitationValid, setInvitationValid] = useState(false);

  const delivery = useEmailDelivery();
  const signupMode = useSignupMode();
  const isAccess = isAccessCode(invite);
  const projectCode = isAccess ? "" : invite;
  const projectName = useInvitedProject(projectCode);
  const now = useNow(pending !== null);
  const isExpired = pending !== null && Date.parse(pending.expiresAt) <= now;

  const send = useAction(
    async () => {
      setSuccess("");
      await props.onRequestLink(pending?.email ?? email.trim());
      if (pending) setSuccess(resentText(delivery));
    },
    {describeError: accountErrorText},
  );
  const changeEmail = useAction(() => {
    setSuccess("");
    send.clearError();
    return props.onChangeEmail();
  });
  const {error} = send;
  const isBusy = send.pending || changeEmail.pending || completing;

  const heading = useRef<HTMLHeadingElement>(null);
  const requestId = pending?.requestId;
  useEffect(() => {
    if (requestId || completionError || isInterrupted) heading.current?.focus({preventScroll: true});
  }, [requestId, completionError, isInterrupted]);

  const isDisabled = isBusy || delivery === "unavailable" || (isAccess && !pending && !isInvitationValid);

  const isRelayed = relay === "waiting" || relay === "complete";
  // On a touch screen, focusing opens the software keyboard: do that only to let the user correct the address.
  const wantsFocus = !isCoarsePointer() || error !== "";
  const emailField = useFocusWhenEnabled(!isRelayed && !pending && !isDisabled && wantsFocus);

  const submit = (event: FormEvent) => {
    event.preventDefault();
    void send.run();
  };

  const text = screenText({relay, completing, isExpired, pending, isAccess, signupMode});
  const shownError = error || completionError;
  return (
    <StartScreen banner={projectCode && <ProjectInvitation name={projectName} />}>
      <WelcomeCube seed={WELCOME_SEED} />
      {isAccess && <AccessInvitationPreview code={invite} onValidation={setInvitationValid} />}
      <div className="start-heading">
        <h1 ref={heading} tabIndex={-1}>
          {text.heading}
        </h1>
        <p>{text.body}</p>
      </div>
      {props.notice && !pending && <Notice>{props.notice}</Notice>}
      {delivery === "unavailable" && (
        <Notice kind="warning">
          Sign-in will be available soon. Your studio host is finishing setup. This window will update
          automatically.
        </Notice>
      )}
      {success && !isExpired && <StatusLine kind="success">{success}</StatusLine>}

      <div className="sign-in-step">
        {relay === "waiting" && <StatusLine kind="busy">Waiting for your other tab to finish</StatusLine>}
        {relay === "complete" && <Button onClick={props.onDismissRelay}>Sign in here too</Button>}
        {!isRelayed && pending && (
          <>
            <div className="delivery-note">
              <p>{deliveryText(delivery)}</p>
              <p>{openLinkText(invite !== "")}</p>
            </div>
            {!completing && !completionError && !isExpired && (
              <StatusLine kind="busy">Waiting for your sign-in link</StatusLine>
            )}
            <div className="start-actions">
              <ResendButton
                pending={pending}
                now={now}
                isExpired={isExpired}
                isDisabled={isDisabled}
                isRequesting={send.pending}
                onSend={send.run}
              />
              <Button
                disabled={isDisabled}
                busy={changeEmail.pending && "Changing…"}
                onClick={changeEmail.run}
              >
                Change email
              </Button>
            </div>
          </>
        )}
        {!isRelayed && !pending && (
          <form className="start-form" onSubmit={submit}>
            <Field
              ref={emailField}
              label="Email address"
              type="email"
              autoComplete="email"
              placeholder="you@example.com"
              maxLength={EMAIL_MAX_LENGTH}
              required
              spellCheck={false}
              disabled={isDisabled}
              value={email}
              onValue={setEmail}
            />
            <Button
              type="submit"
              kind="primary"
              disabled={isDisabled}
              busy={send.pending && "Requesting your link…"}
            >
              Continue with email
            </Button>
          </form>
        )}
      </div>

      {shownError && (
        <div className={error ? "sign-in-failure" : "sign-in-failure above-form"}>
          <ErrorLine>{shownError}</ErrorLine>
          {completionError && (
            <Button onClick={props.onRetryCompletion}>
              {pending?.ready ? "Try sign-in again" : "Dismiss"}
            </Button>
          )}
        </div>
      )}
      <div className="sign-in-notes">
        {pending?.persistent === false && (
          <p className="start-note">Keep this window open while you sign in.</p>
        )}
        {isAccess && !pending && (
          <TextButton disabled={isBusy} onClick={props.onDismissInvite}>
            Already a member? Sign in without this invitation
          </TextButton>
        )}
        {projectCode && (
          <p className="start-note">After sign-in, you can join {projectName || "the project"}.</p>
        )}
      </div>
    </StartScreen>
  );
}

function ProjectInvitation({name}: {readonly name: string}) {
  return (
    <Notice>
      {name ? (
        <>
          You’re invited to <strong>{name}</strong>.
        </>
      ) : (
        "Your project invitation is saved."
      )}
    </Notice>
  );
}

interface ResendButtonProps {
  readonly pending: MagicLinkMetadata;
  readonly now: number;
  readonly isExpired: boolean;
  readonly isDisabled: boolean;
  readonly isRequesting: boolean;
  readonly onSend: () => void;
}

function ResendButton({pending, now, isExpired, isDisabled, isRequesting, onSend}: ResendButtonProps) {
  const seconds = Math.max(0, Math.ceil((pending.requestedAt + RESEND_AFTER_MS - now) / 1000));
  const label =
    seconds > 0
      ? `Resend link in ${seconds}s`
      : isExpired
        ? "Send a new sign-in link"
        : "Resend sign-in link";
  return (
    <Button
      kind={isExpired ? "primary" : "plain"}
      disabled={isDisabled || seconds > 0}
      busy={isRequesting && "Requesting link…"}
      onClick={onSend}
    >
      {label}
    </Button>
  );
}
