import type {AccountSession} from "#shared/service/records.ts";
import {SignInScreen} from "./sign-in-screen.tsx";
import {OpeningScreen} from "./start-screen.tsx";
import {useSignIn} from "./use-sign-in.ts";

export interface SignInGateProps {
  /** A signup access code, a project invitation code, or "". */
  readonly invite: string;
  readonly notice: string;
  /** The user did not ask for this screen, and may still be typing into the one that it replaced. */
  readonly isInterrupted: boolean;
  readonly onAuthenticated: (account: AccountSession) => Promise<void>;
  readonly onDismissInvite: () => void;
}

/** Rendered until an account is signed in. */
export function SignInGate({
  invite,
  notice,
  isInterrupted,
  onAuthenticated,
  onDismissInvite,
}: SignInGateProps) {
  const signIn = useSignIn({invite, onAuthenticated});
  if (signIn.loading) return <OpeningScreen label="Preparing your sign-in" />;
  return (
    <SignInScreen
      invite={invite}
      notice={notice}
      isInterrupted={isInterrupted}
      relay={signIn.relay}
      onDismissRelay={signIn.dismissRelay}
      pending={signIn.pending}
      completing={signIn.completing}
      completionError={signIn.completionError}
      onRequestLink={signIn.requestLink}
      onChangeEmail={signIn.changeEmail}
      onRetryCompletion={signIn.retry}
      onDismissInvite={onDismissInvite}
    />
  );
}
