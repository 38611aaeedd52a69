import {useEffect, useEffectEvent, useRef, useState} from "react";
import type {MagicLinkMetadata} from "#shared/bridge/account.ts";
import type {AccountSession} from "#shared/service/records.ts";
import {accountErrorText} from "../lib/api.ts";
import {isAccessCode} from "../lib/lobby/invitations/invitation-codes.ts";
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

export const SIGN_IN_ELSEWHERE_NOTICE =
  "This link was opened in a different browser or app (for example your mail app’s built-in browser) than the one where you requested it, so it can’t finish here. Request a new link below and open it in this browser.";
export const SIGN_IN_UNFINISHED_NOTICE =
  "Sign-in did not finish in the tab where you requested the link. Request a new link here.";
const RELAY_TIMEOUT_NOTICE =
  "We couldn’t confirm your sign-in in the tab where you requested the link. Request a new link here.";
const OTHER_REQUEST_NOTICE =
  "This link doesn’t match your current sign-in request. Request a new link to continue.";
const COMPLETE_WITHIN_MS = 20_000;

/** What became of a link that this tab gave to the tab that had asked for it. */
export type RelayState = "waiting" | "complete" | "timeout" | "failed";

export interface SignInOptions {
  readonly invite: string;
  readonly onAuthenticated: (account: AccountSession) => Promise<void>;
}

/** The course of one sign-in: from the request over the link, wherever it is opened, to the account. */
export function useSignIn({invite, onAuthenticated}: SignInOptions) {
  const [loading, setLoading] = useState(true);
  const [pending, setPending] = useState<MagicLinkMetadata | null>(null);
  const [relay, setRelay] = useState<RelayState | null>(null);
  const [completing, setCompleting] = useState(false);
  const [completionError, setCompletionError] = useState("");
  const isCompleting = useRef(false);
  const handedOnToken = useRef<string>(undefined);

  const showFailure = (error: unknown) => setCompletionError(accountErrorText(error));

  const handOn = async ({token, user}: AccountSession) => {
    if (token === handedOnToken.current) return;
    handedOnToken.current = token;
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
        const completion = await finishSignInLink(AbortSignal.timeout(COMPLETE_WITHIN_MS));
        if (completion.status === "complete") await handOn(completion);
      } else setPending(request);
    } catch (error) {
      showFailure(error);
    }
    isCompleting.current = false;
    setCompleting(false);
  };

  const takeRelayResult = (result: RelayResult) => {
    if (result.ok) return setRelay("complete");
    setRelay(result.timeout ? "timeout" : "failed");
    setCompletionError(result.timeout ? RELAY_TIMEOUT_NOTICE : result.message || SIGN_IN_UNFINISHED_NOTICE);
  };

  const start = useEffectEvent(async () => {
    try {
      const callback = await consumeSignInCallback(takeRelayResult);
      const request = await getPendingSignIn();
      setPending(request);
      // The other tab may have been quicker than this one's own record.
      if (callback.relayed) setRelay(known => known ?? "waiting");
      else if (callback.received && !callback.matched) setCompletionError(SIGN_IN_ELSEWHERE_NOTICE);
      else if (request?.ready) void complete();
    } catch (error) {
      showFailure(error);
    }
    setLoading(false);
  });

  const takeLink = useEffectEvent(async (requestId: string) => {
    try {
      const request = await getPendingSignIn();
      if (!request || request.requestId !== requestId) return setCompletionError(OTHER_REQUEST_NOTICE);
      setPending(request);
      await complete();
    } catch (error) {
      showFailure(error);
    }
  });

  const follow = useEffectEvent((account: AccountSession) => {
    handOn(account).catch(showFailure);
  });

  const lookAgain = useEffectEvent(async () => {
    if (!pending || document.visibilityState !== "visible") return;
    const request = await getPendingSignIn().catch(() => null);
    if (request?.ready) await complete();
  });

  useEffect(() => {
    void start();
    const stops = [
      onSignInLink(id => void takeLink(id)),
      followSignInFromOtherTabs(account => follow(account)),
    ];
    const look = () => void lookAgain();
    window.addEventListener("focus", look);
    document.addEventListener("visibilitychange", look);
    return () => {
      for (const stop of stops) stop();
      window.removeEventListener("focus", look);
      document.removeEventListener("visibilitychange", look);
    };
  }, []);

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
