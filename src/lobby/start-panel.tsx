import {type FormEvent, useEffect, useState} from "react";
import {textOf} from "#shared/service/fields.ts";
import {type AccountSession, type SessionBundle, sessionBundleSchema} from "#shared/service/records.ts";
import {Button, ErrorLine, Field} from "../kit/controls.tsx";
import {SegmentedControl} from "../kit/segmented-control.tsx";
import {accountErrorText, api, apiPath, parseResponse} from "../lib/api.ts";
import {parseInvite} from "../lib/lobby/invitations/invitation-codes.ts";

const NAME_MAX = 80;
const PREVIEW_AFTER_MS = 250;
const MODES = [
  {value: "create", label: "Create project"},
  {value: "join", label: "Join friends"},
] as const;

export interface StartPanelProps {
  readonly account: AccountSession;
  readonly invite: string;
  readonly setInvite: (code: string) => void;
  readonly onJoin: (session: SessionBundle) => void;
}

/** Creates a project, or joins the one that an invitation leads to. */
export function StartPanel({account, invite, setInvite, onJoin}: StartPanelProps) {
  const [mode, setMode] = useState<"create" | "join">(invite ? "join" : "create");
  const [name, setName] = useState("");
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState("");
  // An invitation may arrive while the list is shown.
  useEffect(() => {
    if (invite) setMode("join");
  }, [invite]);
  const isJoining = mode === "join";
  const preview = useInvitationPreview(isJoining ? parseInvite(invite) : "");

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    setBusy(true);
    setError("");
    try {
      const answer = isJoining
        ? await api("/join", {method: "POST", body: {inviteCode: parseInvite(invite)}})
        : await api("/rooms", {
            method: "POST",
            body: {name: name.trim() || "Untitled project", template: "blank"},
          });
      onJoin(parseResponse(sessionBundleSchema, answer));
    } catch (failure) {
      setError(accountErrorText(failure));
    }
    setBusy(false);
  };

  return (
    <section className="start-panel" aria-label="Start a project">
      <SegmentedControl
        label="Project action"
        options={MODES}
        value={mode}
        onChange={next => {
          setMode(next);
          setError("");
        }}
      />
      <div>
        <h2>{isJoining ? `Join ${preview?.roomName ?? "a project"}` : "Create a project"}</h2>
        <p>{isJoining ? joinText(preview?.hostName) : CREATE_TEXT}</p>
      </div>
      <form onSubmit={submit}>
        {isJoining ? (
          <Field
            label="Invite link or code"
            placeholder="Paste your invitation"
            required
            value={invite}
            onValue={setInvite}
          />
        ) : (
          <Field
            label="Project name"
            placeholder="Saturday side project"
            optional
            maxLength={NAME_MAX}
            value={name}
            onValue={setName}
          />
        )}
        {error && <ErrorLine>{error}</ErrorLine>}
        <Button
          type="submit"
          kind="primary"
          disabled={isJoining && !invite.trim()}
          busy={isBusy && (isJoining ? "Joining project…" : "Creating project…")}
        >
          {isJoining ? "Join the project" : "Create project"}
        </Button>
      </form>
      <p className="start-as">
        {isJoining ? "Joining" : "Creating"} as <strong>{account.user.name}</strong>
      </p>
    </section>
  );
}

const CREATE_TEXT = "Shared sessions and project files. Invite friends whenever you’re ready.";

const joinText = (hostName: string | undefined) =>
  hostName
    ? `${hostName} invited you. You can start sessions, choose your own model, and edit project files together.`
    : "Paste an invitation to join the sessions and shared project files.";

interface InvitationPreview {
  readonly roomName?: string;
  readonly hostName?: string;
}

/** What an invitation leads to, once the user has stopped typing it. */
function useInvitationPreview(code: string): InvitationPreview | null {
  const [preview, setPreview] = useState<InvitationPreview | null>(null);
  useEffect(() => {
    setPreview(null);
    if (!code) return;
    const stop = new AbortController();
    const load = async () => {
      try {
        const answer = await api(apiPath`/invitations/${code}`, {signal: stop.signal});
        setPreview({roomName: textOf(answer, "roomName"), hostName: textOf(answer, "hostName")});
      } catch {
        // The form works without it, and the service says what is wrong with the code.
      }
    };
    const timer = setTimeout(load, PREVIEW_AFTER_MS);
    return () => {
      clearTimeout(timer);
      stop.abort();
    };
  }, [code]);
  return preview;
}
