import {LogOut} from "lucide-react";
import {type FormEvent, useState} from "react";
import type {AccountSession} from "#shared/service/records.ts";
import {Button, ErrorLine, Field, StatusLine} from "../kit/controls.tsx";
import {Modal} from "../kit/dialogs/modal.tsx";
import {accountErrorText, authApi} from "../lib/api.ts";
import {AccountCube} from "../people/emblems/emblem-variants.tsx";
import "./account-dialog.css";

const NAME_MAX = 40;

export interface AccountDialogProps {
  readonly account: AccountSession;
  /** The open project. */
  readonly project: {readonly id: string; readonly name: string; readonly canManage: boolean} | null;
  readonly onClose: () => void;
  /** Settles when the window has taken the change over. */
  readonly onUpdate: (account: AccountSession) => Promise<void>;
  readonly onSignOut: () => Promise<void>;
}

/** The account's name, and the way out of it. */
export function AccountDialog({account, onClose, onUpdate, onSignOut}: AccountDialogProps) {
  const {user} = account;
  const [name, setName] = useState(user.name);
  const [work, setWork] = useState<"saving" | "leaving" | null>(null);
  const [outcome, setOutcome] = useState({success: "", error: ""});
  const chosenName = name.trim();

  const run = async (kind: "saving" | "leaving", action: () => Promise<void>, success = "") => {
    setWork(kind);
    setOutcome({success: "", error: ""});
    try {
      await action();
      setOutcome({success, error: ""});
    } catch (failure) {
      setOutcome({success: "", error: accountErrorText(failure)});
    }
    setWork(null);
  };
  const save = (event: FormEvent) => {
    event.preventDefault();
    const rename = async () => {
      await authApi("/update-user", {name: chosenName});
      await onUpdate({...account, user: {...user, name: chosenName}});
    };
    void run("saving", rename, "Your name is updated.");
  };

  return (
    <Modal title="Your account" onClose={onClose}>
      <div className="account-summary">
        <AccountCube person={user} />
        <div>
          <strong>{user.name}</strong>
          <span>{user.email}</span>
        </div>
      </div>
      <form className="account-name" onSubmit={save}>
        <Field
          label="Your name"
          autoComplete="name"
          maxLength={NAME_MAX}
          required
          value={name}
          onValue={setName}
        />
        <Button
          type="submit"
          kind="primary"
          disabled={work !== null || !chosenName || chosenName === user.name}
          busy={work === "saving" && "Saving…"}
        >
          Save profile
        </Button>
      </form>
      {outcome.error && <ErrorLine>{outcome.error}</ErrorLine>}
      {outcome.success && <StatusLine kind="success">{outcome.success}</StatusLine>}
      <hr />
      <Button
        disabled={work !== null}
        busy={work === "leaving" && "Signing out…"}
        onClick={() => run("leaving", onSignOut)}
      >
        <LogOut size={16} />
        Sign out of Lumora
      </Button>
    </Modal>
  );
}
