import {ArrowRight, BadgeCheck} from "lucide-react";
import {type FormEvent, useEffect, useState} from "react";
import type {AccountSession} from "#shared/service/records.ts";
import {Button, ErrorLine, Field} from "../kit/controls.tsx";
import {useFocusWhenEnabled} from "../kit/hooks/use-focus-when-enabled.ts";
import {ACCOUNT_NAME_MAX_LENGTH, updateProfile} from "../lib/account/profile.ts";
import {accountErrorText} from "../lib/service/api.ts";
import {loadVerifiedUser} from "../lib/service/session-check.ts";
import {useAction} from "../lib/service/use-action.ts";
import {createPoller} from "../lib/state/poller.ts";
import {useLatest} from "../lib/state/use-latest.ts";
import {onFocus} from "../lib/state/wake-sources.ts";
import {WelcomeCube} from "../people/emblems/emblem-variants.tsx";
import {StartScreen} from "./start-screen.tsx";

export interface ProfileSetupProps {
  readonly account: AccountSession;
  /** The pending project invitation code, or "". */
  readonly invite: string;
  readonly onComplete: (account: AccountSession) => Promise<void>;
}

/** On focus, checks whether the name was set in another tab, such as the one that the sign-in link opened. */
function useNameFromOtherTab(token: string, onNamed: (account: AccountSession) => void): void {
  const latest = useLatest(onNamed);
  useEffect(() => {
    const poller = createPoller({
      load: signal => loadVerifiedUser({token, fresh: true, signal}),
      immediate: false,
      wakeOn: [onFocus],
      onValue: user => user?.name.trim() && latest.current({user, token}),
    });
    return poller.start();
  }, [token, latest]);
}

/** Asks a new account for its display name. */
export function ProfileSetup({account, invite, onComplete}: ProfileSetupProps) {
  const {user} = account;
  const [name, setName] = useState("");
  const chosenName = name.trim();
  const save = useAction(() => updateProfile(account, {name: chosenName}).then(onComplete), {
    describeError: accountErrorText,
  });
  useNameFromOtherTab(account.token, named => {
    // Never replace the form under somebody who is typing.
    if (!name && !save.pending) void onComplete(named).catch(() => undefined);
  });
  const nameField = useFocusWhenEnabled(!save.pending);

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (chosenName) void save.run();
  };

  return (
    <StartScreen>
      <WelcomeCube seed={`account:${user.id}`} className="auth-tobble auth-cube" />
      <div className="start-heading">
        <h1>Set your name</h1>
        <p>Friends will see this name beside your messages and cursor.</p>
      </div>
      <p className="verified-email">
        <BadgeCheck size={16} aria-hidden="true" />
        {user.email}
      </p>
      <form className="start-form" onSubmit={submit}>
        <Field
          ref={nameField}
          label="Your name"
          autoComplete="name"
          placeholder="Your name"
          maxLength={ACCOUNT_NAME_MAX_LENGTH}
          required
          disabled={save.pending}
          value={name}
          onValue={setName}
        />
        {save.error && <ErrorLine>{save.error}</ErrorLine>}
        <Button
          type="submit"
          kind="primary"
          disabled={!chosenName}
          busy={save.pending && "Saving your name…"}
        >
          {invite ? "Continue to your invitation" : "Continue to projects"}
          <ArrowRight size={16} />
        </Button>
      </form>
      <p className="start-note">You can change your name in account settings.</p>
    </StartScreen>
  );
}
