import {OTHER_WINDOW_EDITS} from "#shared/bridge/windows.ts";
import type {AccountSession, SessionBundle} from "#shared/service/records.ts";
import {
  expireAccountSession,
  getAccountToken,
  loadAccountToken,
  saveAccountToken,
  setMemoryAccountToken,
} from "../lib/account/account-token.ts";
import {cancelAccountChange, loadVerifiedUser, requestAccountChange} from "../lib/account/session-check.ts";
import {accountErrorText, api, errorText, isAccessRefusal, isTokenRefusal} from "../lib/api.ts";
import {leaveWithGuards} from "../lib/app/leaving/leave-guards.ts";
import {openLinkedProject, openProject} from "../lib/app/projects/open-project.ts";
import {recordRecentProject} from "../lib/app/projects/recent-projects.ts";
import {windowClaims} from "../lib/app/windows/window-claims.ts";
import {clearSignInCallback} from "../lib/sign-in/sign-in.ts";
import {showToast} from "../lib/state/toasts.ts";
import {persist, removeLegacySessions, setPreferenceScope, stored} from "../lib/storage/preferences.ts";
import {sessionArea} from "../lib/storage/web-storage.ts";
import {
  knowledgeProjectFromUrl,
  lobbyRequested,
  projectFromUrl,
  syncWindowUrl,
} from "../lib/window-address.ts";
import {invitationKind, type PendingInvitation} from "./pending-invitation.ts";
import {ACTIVE_ROOM, type RootStore} from "./root-state.ts";

/** Kept by former sign-in screens. */
const VERIFICATION_KEYS = ["orbelle:verification-email", "orbelle:verification-name"];
const SIGN_OUT_LIMIT_MS = 10_000;

const RECONNECT =
  "We couldn’t reconnect to your account server. Your saved sign-in and invitation are still safe.";
const LINK_UNAVAILABLE = "The linked knowledge project is not available to this account.";
const SIGNED_OUT = "You’re signed out. See you next time.";
const SIGNED_OUT_HERE =
  "You’re signed out on this device. The server could not be reached to end the remote session.";
const SESSION_ENDED = "Your session ended. Sign in to pick up where you left off.";

/** What asked for the project that a window opens by itself. */
interface ProjectChoice {
  readonly id: string;
  readonly from: "window" | "knowledge link" | "screen" | "last time";
}

export interface AccountFlowOptions {
  readonly root: RootStore;
  readonly invitation: PendingInvitation;
  readonly cancelSwitch: () => void;
  /** Ends what lives for the account beside its project: the party connection and files not yet sent. */
  readonly dropAccountWork: () => void;
}

const chosen = (from: ProjectChoice["from"], id: unknown): ProjectChoice | undefined =>
  typeof id === "string" && id ? {id, from} : undefined;

/** The window's own wish: its address names a project, or a page of a project's knowledge. */
const projectOfWindow = () =>
  chosen("window", projectFromUrl()) ?? chosen("knowledge link", knowledgeProjectFromUrl());

/** How an account comes into the window and leaves it. Each path that waits looks again before it goes on. */
export function createAccountFlow({root, invitation, cancelSwitch, dropAccountWork}: AccountFlowOptions) {
  let liveRestore = 0;
  /** Where an account was when its session ended: its next sign-in here goes back to that project. */
  let interrupted: {readonly accountId: string; readonly projectId: string | null} | null = null;

  const openProjectId = () => root.get().session?.room.id ?? null;

  /** Stores a token, or none. One that the shell refuses leaves the former in place. */
  const saveToken = async (token: string | null) => {
    const former = getAccountToken();
    try {
      await saveAccountToken(token);
    } catch (error) {
      setMemoryAccountToken(former);
      throw new Error(errorText(error), {cause: error});
    }
  };

  /** An invitation waits in the Lobby, so no project may open over it. A friend's has a panel of its own. */
  const mayOpenProject = () => {
    const {invite} = root.get();
    return !invite || invitationKind(invite) === "party";
  };

  const enterAccount = (account: AccountSession) => {
    setPreferenceScope(account.user.id);
    root.set({account});
  };

  const leaveAccount = (signInNotice: string) => {
    root.set({account: null, session: null, accountDialogOpen: false, signInNotice});
    setPreferenceScope(null);
  };

  /** Opens the chosen project and takes it for this window. Answers the project that the window may show. */
  const enterProject = async (
    {id, from}: ProjectChoice,
    token: string,
    isValid: () => boolean,
  ): Promise<SessionBundle | null> => {
    const session =
      from === "knowledge link"
        ? await openLinkedProject(id, token, isValid)
        : await openProject(id, {token});
    if (!isValid()) return null;
    if (!session) {
      root.set({signInNotice: LINK_UNAVAILABLE});
      showToast(LINK_UNAVAILABLE);
      return null;
    }
    const isClaimed = await windowClaims.claim(session.room.id);
    if (!isValid()) {
      if (isClaimed) await windowClaims.claim(openProjectId());
      return null;
    }
    if (isClaimed) {
      recordRecentProject(session);
      root.set({session});
    }
    syncWindowUrl(isClaimed ? session.room.id : null);
    return isClaimed ? session : null;
  };

  const leaveProjectOfWindow = () => {
    syncWindowUrl(null);
    void windowClaims.claim(null);
  };

  /** The project is gone for this account: the window no longer asks for it. */
  const forgetChoice = ({from}: ProjectChoice) => {
    if (from === "window") leaveProjectOfWindow();
    else persist(ACTIVE_ROOM, null);
  };

  const restoreAccount = async (isLive: () => boolean) => {
    const token = await loadAccountToken();
    if (!isLive() || !token) return;
    setMemoryAccountToken(token);
    const isValid = () => isLive() && getAccountToken() === token;
    const user = await loadVerifiedUser({token});
    if (!isValid()) return;
    if (!user) return expireAccountSession(token);
    clearSignInCallback();
    enterAccount({user, token});

    const choice =
      projectOfWindow() ?? (lobbyRequested() ? undefined : chosen("last time", stored(ACTIVE_ROOM)));
    if (!choice || !user.name.trim() || !mayOpenProject()) return;
    try {
      await enterProject(choice, token, () => isValid() && mayOpenProject());
    } catch (error) {
      if (!isAccessRefusal(error)) throw error;
      if (isValid()) forgetChoice(choice);
    }
  };

  return {
    /** Brings back the account that this device remembers. A later call takes over from an earlier one. */
    async restore(): Promise<void> {
      const turn = ++liveRestore;
      const isLive = () => turn === liveRestore;
      root.set({loading: true, reconnectError: "", account: null, session: null});
      removeLegacySessions();
      try {
        await restoreAccount(isLive);
      } catch (error) {
        if (!isLive()) return;
        if (isTokenRefusal(error)) {
          await expireAccountSession(getAccountToken());
          leaveAccount("Please sign in to continue.");
        } else root.set({reconnectError: RECONNECT});
      }
      if (isLive()) root.set({loading: false});
    },

    /** The root screen goes away. */
    stop(): void {
      liveRestore++;
    },

    async signInInstead(): Promise<void> {
      try {
        await saveToken(null);
      } catch (error) {
        return showToast(accountErrorText(error));
      }
      leaveAccount("Sign in to continue.");
      root.set({reconnectError: ""});
    },

    /** Takes a confirmed sign-in, or the same account with its profile set up. */
    async completeSignIn(account: AccountSession): Promise<void> {
      const {user, token} = account;
      const isAccountChange = token !== getAccountToken() && user.id !== root.get().account?.user.id;
      if (isAccountChange && !(await requestAccountChange())) {
        root.set({signInNotice: OTHER_WINDOW_EDITS});
        return;
      }
      const moment = {...root.beginNavigation(), token};
      const isValid = () => root.isCurrent(moment);
      try {
        await saveToken(token);
      } catch (error) {
        if (isAccountChange) await cancelAccountChange();
        throw error;
      }
      if (!isValid()) return;
      enterAccount(account);
      root.set({signInNotice: ""});
      if (invitationKind(root.get().invite) === "access") invitation.dismiss();

      const lastTime = interrupted?.accountId === user.id ? interrupted.projectId : null;
      interrupted = null;
      const choice = projectOfWindow() ?? chosen("screen", openProjectId()) ?? chosen("last time", lastTime);
      if (!choice || !mayOpenProject()) return;
      try {
        const session = await enterProject(choice, token, () => isValid() && mayOpenProject());
        if (!isValid()) return;
        if (session) persist(ACTIVE_ROOM, session.room.id);
        else root.set({session: null});
      } catch (error) {
        if (!isValid()) return;
        root.set({session: null});
        if (isAccessRefusal(error)) forgetChoice(choice);
      }
    },

    /** Takes over a change that the user made to the profile, here and in the open project. */
    async refreshAccount({token}: AccountSession): Promise<void> {
      const isValid = () => token === getAccountToken();
      const user = isValid() ? await loadVerifiedUser({token, fresh: true}) : undefined;
      if (!user || !isValid()) return;
      root.set({account: {user, token}});
      const projectId = openProjectId();
      if (!projectId) return;
      const session = await openProject(projectId, {token});
      const shown = root.get().session;
      if (isValid() && shown?.room.id === session.room.id && shown.member.id === user.id) root.set({session});
    },

    async signOut(): Promise<void> {
      root.set({accountDialogOpen: false});
      cancelSwitch();
      await leaveWithGuards(async () => {
        if (!(await requestAccountChange())) return showToast(OTHER_WINDOW_EDITS);
        root.beginNavigation();
        let notice = SIGNED_OUT;
        try {
          dropAccountWork();
          const signal = AbortSignal.timeout(SIGN_OUT_LIMIT_MS);
          await api("/auth/sign-out", {method: "POST", body: {}, signal}).catch(() => {
            notice = SIGNED_OUT_HERE;
          });
          await saveToken(null);
        } catch (error) {
          await cancelAccountChange();
          // The dialog that asked for it is closed.
          return showToast(accountErrorText(error));
        }
        interrupted = null;
        persist(ACTIVE_ROOM, null);
        leaveProjectOfWindow();
        leaveAccount(notice);
        for (const key of VERIFICATION_KEYS) sessionArea()?.removeItem(key);
      });
    },

    /** The service no longer takes the account's token. */
    expire(): void {
      const {account, windDown} = root.get();
      if (windDown?.ready) return;
      if (account) interrupted = {accountId: account.user.id, projectId: openProjectId()};
      cancelSwitch();
      dropAccountWork();
      root.beginNavigation();
      void expireAccountSession(getAccountToken());
      leaveProjectOfWindow();
      leaveAccount(SESSION_ENDED);
    },
  };
}

export type AccountFlow = ReturnType<typeof createAccountFlow>;
