import {LogOut} from "lucide-react";
import {type ReactNode, useId, useState} from "react";
import type {AccountSession} from "#shared/service/records.ts";
import {Button, ErrorLine, StatusLine} from "../kit/controls.tsx";
import {Modal} from "../kit/dialogs/modal.tsx";
import {SegmentedControl} from "../kit/segmented-control.tsx";
import {type DeviceSession, loadDeviceSessions} from "../lib/account/device-sessions.ts";
import {updateProfile} from "../lib/account/profile.ts";
import {accountErrorText, authApi} from "../lib/service/api.ts";
import {useAction} from "../lib/service/use-action.ts";
import {useResource} from "../lib/state/use-resource.ts";
import {AccountCube} from "../people/emblems/emblem-variants.tsx";
import {BrowserSignIns} from "./browser-sign-ins.tsx";
import {DeviceSessions} from "./device-sessions.tsx";
import {FishCollection} from "./fish-collection.tsx";
import {IntegrationSettings} from "./integrations/integration-settings.tsx";
import {SignupInvitations} from "./invitations/signup-invitations.tsx";
import {PersonalSettings} from "./personal/personal-settings.tsx";
import {ProfileForm} from "./profile-form.tsx";

import "./account-dialog.css";

const TABS = [
  {value: "profile", label: "Profile"},
  {value: "customize", label: "Customize"},
  {value: "fish", label: "Fish"},
  {value: "integrations", label: "Skills & tools"},
  {value: "browser", label: "Browser sign-ins"},
  {value: "invitations", label: "Invitations"},
  {value: "sessions", label: "Sessions"},
] as const;

type Tab = (typeof TABS)[number]["value"];
type Activity = "rename" | "revoke" | "sign-out";

export interface AccountDialogProps {
  readonly account: AccountSession;
  /** The open project. */
  readonly project: {readonly id: string; readonly name: string; readonly canManage: boolean} | null;
  readonly onClose: () => void;
  /** Resolves when the window has reloaded the account. */
  readonly onUpdate: (account: AccountSession) => Promise<void>;
  readonly onSignOut: () => Promise<void>;
}

export default function AccountDialog({account, project, onClose, onUpdate, onSignOut}: AccountDialogProps) {
  const {user, token} = account;
  const id = useId();
  const [tab, setTab] = useState<Tab>("profile");
  // Held here, so that they survive a visit to another tab.
  const [name, setName] = useState(user.name);
  const [hasOpenedSessions, setOpenedSessions] = useState(false);
  const sessions = useResource(hasOpenedSessions ? [token] : null, loadDeviceSessions);

  const [activity, setActivity] = useState<Activity | null>(null);
  const [success, setSuccess] = useState("");
  const action = useAction(
    async (kind: Activity, step: () => Promise<void>, successText: string) => {
      setActivity(kind);
      setSuccess("");
      await step();
      setSuccess(successText);
    },
    {describeError: accountErrorText},
  );
  const busy = action.pending;
  const hasSessionsError = tab === "sessions" && sessions.error !== undefined && !sessions.refreshing;
  const error = action.error || (hasSessionsError ? accountErrorText(sessions.error) : "");

  const selectTab = (next: Tab) => {
    setTab(next);
    setSuccess("");
    action.clearError();
    if (next !== "sessions") return;
    setOpenedSessions(true);
    void sessions.reload();
  };

  const rename = () => updateProfile(account, {name: name.trim()}).then(onUpdate);

  const revoke = (path: string, body: object, successText: string) => {
    const step = () => authApi(path, body).then(sessions.reload);
    void action.run("revoke", step, successText);
  };

  const panels: Record<Tab, ReactNode> = {
    profile: (
      <ProfileForm
        user={user}
        name={name}
        onName={setName}
        disabled={busy}
        saving={busy && activity === "rename"}
        onSave={() => action.run("rename", rename, "Your name is updated.")}
      />
    ),
    customize: <PersonalSettings key={user.id} account={account} onUpdate={onUpdate} />,
    fish: <FishCollection accountId={user.id} />,
    integrations: (
      <IntegrationSettings
        key={JSON.stringify([user.id, project?.id])}
        workspaceId={project?.id}
        workspaceName={project?.name}
        canManageProject={project?.canManage}
      />
    ),
    browser: <BrowserSignIns />,
    invitations: <SignupInvitations key={token} account={account} />,
    sessions: (
      <DeviceSessions
        sessions={sessions.data ?? []}
        currentToken={token}
        loading={sessions.loading || sessions.refreshing}
        disabled={busy}
        onRevoke={(session: DeviceSession) =>
          revoke("/revoke-session", {token: session.token}, "That session is signed out.")
        }
        onRevokeOthers={() => revoke("/revoke-other-sessions", {}, "Your other sessions are signed out.")}
      />
    ),
  };

  return (
    <Modal title="Your account" wide onClose={onClose}>
      <div className="account-dialog">
        <div className="account-summary">
          <AccountCube person={user} />
          <div>
            <strong>{user.name}</strong>
            <span>{user.email}</span>
          </div>
        </div>
        <SegmentedControl
          kind="tabs"
          label="Account settings"
          options={TABS.map(option => ({...option, id: `${id}-${option.value}`, controls: id}))}
          value={tab}
          onChange={selectTab}
        />
        <div
          key={tab}
          id={id}
          className="account-panel"
          role="tabpanel"
          aria-labelledby={`${id}-${tab}`}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the panel scrolls, so the keyboard must reach it
          tabIndex={0}
        >
          {panels[tab]}
        </div>
        {error && <ErrorLine>{error}</ErrorLine>}
        {success && <StatusLine kind="success">{success}</StatusLine>}
        <div className="account-footer">
          <Button disabled={busy} onClick={() => action.run("sign-out", onSignOut, "")}>
            <LogOut size={16} />
            Sign out of Lumora
          </Button>
        </div>
      </div>
    </Modal>
  );
}
