import {BadgeCheck} from "lucide-react";
import {type FormEvent, useId} from "react";
import type {AccountUser} from "#shared/service/records.ts";
import {Button, Field} from "../kit/controls.tsx";
import {ACCOUNT_NAME_MAX_LENGTH} from "../lib/account/profile.ts";

export interface ProfileFormProps {
  readonly user: AccountUser;
  /** The name being edited. */
  readonly name: string;
  readonly onName: (name: string) => void;
  readonly disabled: boolean;
  readonly saving: boolean;
  readonly onSave: () => void;
}

export function ProfileForm({user, name, onName, disabled, saving, onSave}: ProfileFormProps) {
  const hintId = useId();
  const submit = (event: FormEvent) => {
    event.preventDefault();
    onSave();
  };
  return (
    <form className="settings-stack profile-form" onSubmit={submit}>
      <div>
        <Field
          label="Your name"
          autoComplete="name"
          aria-describedby={hintId}
          maxLength={ACCOUNT_NAME_MAX_LENGTH}
          required
          value={name}
          onValue={onName}
        />
        <p id={hintId} className="hint">
          Shown beside your messages and cursor.
        </p>
      </div>
      <div>
        <strong>Email address</strong>
        <p className="profile-email">
          {user.email}
          <span className="tag success">
            <BadgeCheck size={12} aria-hidden="true" />
            Verified
          </span>
        </p>
        <p className="hint">Sign-in links are sent to this email.</p>
      </div>
      <Button
        type="submit"
        kind="primary"
        disabled={disabled || !name.trim() || name.trim() === user.name}
        busy={saving && "Save profile"}
      >
        Save profile
      </Button>
    </form>
  );
}
