import {useEffect, useEffectEvent, useRef, useState} from "react";
import type {MagicLinkMetadata} from "#shared/bridge/account.ts";
import type {AccountSession} from "#shared/service/records.ts";
import {isAccessCode} from "../lib/people/invitations/invitation-codes.ts";
import {accountErrorText} from "../lib/service/api.ts";
import {
  cancelSignIn,
  consumeSignInCallback,
  finishSignInLink,
  followSignInFromOtherTabs,
  getPendingSignIn,
  onSignInLink,
  type RelayResult,
  requestSignInLink,
} from "../lib/sign-in/sign-in.ts";
import {useEventListener} from "../lib/state/use-event-listener.ts";
import {isPageVisible} from "../lib/state/wake-sources.ts";

export const SIGN_IN_ELSEWHERE_NOTICE =
  "This link was opened in a different browser or app (for example your mail app’s built-in browser) than the one where you requested it, so it can’t finish here. Request a new link below and open it in this browser.";
export const SIGN_IN_UNFINISHED_NOTICE =
  "Sign-in did not finish in the tab where you requested the link. Request a new link here.";
const RELAY_TIMEOUT_NOTICE =
  "We couldn’t confirm your sign-in in the tab where you requested the link. Request a new link here.";
const OTHER_REQUEST_NOTICE =
  "This link doesn’t match your current sign-in request. Request a new link to continue.";
const COMPLETION_TIMEOUT_MS = 20_000;

/** The state of a link that this tab relayed to the tab that requested it. */
export type RelayState = "waiting" | "complete" | "timeout" | "failed";

export interface SignInOptions {
  readonly invite: string;
  readonly onAuthenticated: (account: AccountSession) => Promise<void>;
}

/** The magic-link flow: requests a link and completes the sign-in, whichever tab the link is opened in. */
export function useSignIn({invite, onAuthenticated}: SignInOptions) {
  const [loading, setLoading] = useState(true);
  const [pending, setPending] = useState<MagicLinkMetadata | null>(null);
  const [relay, setRelay] = useState<RelayState | null>(null);
  const [completing, setCompleting] = useState(false);
  const [completionError, setCompletionError] = useState("");
  const isCompleting = useRef(false);
  const reportedToken = useRef<string>(undefined);

  const showFailure = (error: unknown) => setCompletionError(accountErrorText(error));

  const reportAccount = async ({token, user}: AccountSession) => {
    if (token === reportedToken.current) return;
    reportedToken.current = token;
    await onAuthenticated({token, user});
    setPending(null);
  };

  const complete = async () => {
    if (isCompleting.current) return;
    isCompleting.current = true;
    setCompleting(true);
    setCompletionError("");
    try {
      const request = await getPendingSignIn();
      if (request?.ready) {
        const completion = await finishSignInLink(AbortSignal.timeout(COMPLETION_TIMEOUT_MS));
        if (completion.status === "complete") await reportAccount(completion);
      } else setPending(request);
    } catch (error) {
      showFailure(error);
    }
    isCompleting.current = false;
    setCompleting(false);
  };

  const onRelayResult = (result: RelayResult) => {
    if (result.ok) return setRelay("complete");
    setRelay(result.timeout ? "timeout" : "failed");
    setCompletionError(result.timeout ? RELAY_TIMEOUT_NOTICE : result.message || SIGN_IN_UNFINISHED_NOTICE);
  };

  const start = useEffectEvent(async () => {
    try {
      const callback = await consumeSignInCallback(onRelayResult);
      const request = await getPendingSignIn();
      setPending(request);
      // The relay result may already have arrived.
      if (callback.relayed) setRelay(known => known ?? "waiting");
      else if (callback.received && !callback.matched) setCompletionError(SIGN_IN_ELSEWHERE_NOTICE);
      else if (request?.ready) void complete();
    } catch (error) {
      showFailure(error);
    }
    setLoading(false);
  });

  const onLink = useEffectEvent(async (requestId: string) => {
    try {
      const request = await getPendingSignIn();
      if (!request || request.requestId !== requestId) return setCompletionError(OTHER_REQUEST_NOTICE);
      setPending(request);
      await complete();
    } catch (error) {
      showFailure(error);
    }
  });

  const onOtherTabSignIn = useEffectEvent((account: AccountSession) => {
    reportAccount(account).catch(showFailure);
  });

  useEffect(() => {
    void start();
    const unsubscribers = [
      onSignInLink(id => void onLink(id)),
      followSignInFromOtherTabs(account => onOtherTabSignIn(account)),
    ];
    return () => {
      for (const unsubscribe of unsubscribers) unsubscribe();
    };
  }, []);

  const completeIfReady = async () => {
    if (!pending || !isPageVisible()) return;
    // A failed read is retried on the next focus.
    const request = await getPendingSignIn().catch(() => null);
    if (request?.ready) await complete();
  };
  useEventListener(window, "focus", completeIfReady);
  useEventListener(document, "visibilitychange", completeIfReady);

  const dismissRelay = () => {
    setRelay(null);
    setCompletionError("");
  };

  return {
    loading,
    pending,
    relay,
    completing,
    completionError,
    dismissRelay,
    async requestLink(email: string): Promise<void> {
      dismissRelay();
      setPending(await requestSignInLink(email, isAccessCode(invite) ? invite : undefined));
    },
    async changeEmail(): Promise<void> {
      setCompletionError("");
      try {
        await cancelSignIn();
        setPending(null);
      } catch (error) {
        showFailure(error);
      }
    },
    async retry(): Promise<void> {
      if (pending?.ready) await complete();
      else dismissRelay();
    },
  };
}
