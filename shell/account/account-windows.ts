import {join} from "node:path";
import type {MagicLinkMetadata} from "#shared/bridge/account.ts";
import type {AccountWindowState, NewAccountWindow, TestAccountSignIn} from "#shared/bridge/windows.ts";
import {fieldOf, textOf} from "#shared/service/fields.ts";
import type {App, MenuItemConstructorOptions} from "../electron-types.ts";
import {replacePrivateFile} from "../files/private-files.ts";
import {readSaved} from "../files/saved-settings.ts";
import {parseMagicLink} from "../links/deep-links.ts";
import {createAccountWindowChildren, type StartProcess, startApplication} from "./account-window-children.ts";
import type {AccountWindowProfile} from "./account-window-profile.ts";
import type {TestAccountSession} from "./development-account-client.ts";
import {type ChannelPeer, openProcessChannel, TEST_ERRORS} from "./process-channel.ts";

export interface AccountWindowsOptions {
  readonly app: Pick<App, "isPackaged" | "getAppPath">;
  readonly profile: AccountWindowProfile;
  readonly environment?: NodeJS.ProcessEnv;
  /** In a child, the IPC channel to the parent process. */
  readonly parent?: ChannelPeer;
  readonly startProcess?: StartProcess;
  /** Quits this process. Resolves to false if it keeps running. */
  readonly quit: () => Promise<boolean>;
  /** Focuses the lead window. */
  readonly focusWindow: () => void;
  /** Whether a regular account, which owns the test accounts, is signed in. */
  readonly canIssueTestSession: () => boolean;
  readonly issueTestSession: (slot: 1 | 2) => Promise<TestAccountSession>;
  /** Signs this process in with a test identity. */
  readonly applyTestSession: (session: TestAccountSession) => Promise<void>;
  readonly getPendingMagicLink: () => Pick<MagicLinkMetadata, "requestId"> | null;
  readonly deliverMagicLink: (url: string) => void;
  readonly onState: (state: AccountWindowState) => void;
  readonly requestTimeoutMs?: number;
  readonly closeTimeoutMs?: number;
}

export type AccountWindows = ReturnType<typeof createAccountWindows>;

const MAX_SESSION_TOKEN_LENGTH = 16_384;
const TEST_ERROR_TEXTS = new Set<string>(Object.values(TEST_ERRORS));

const isSlot = (slot: unknown): slot is 1 | 2 => slot === 1 || slot === 2;

function isSession(session: unknown): session is TestAccountSession {
  const token = textOf(session, "token");
  const user = fieldOf(session, "user");
  return !!token && token.length <= MAX_SESSION_TOKEN_LENGTH && typeof user === "object" && user !== null;
}

/**
 * Windows for other accounts. Each account runs in its own process with its own user-data folder. Only the
 * primary process spawns them; a child forwards such requests to its parent.
 */
export function createAccountWindows({
  app,
  profile,
  environment = process.env,
  parent = process,
  startProcess = startApplication,
  quit,
  focusWindow,
  canIssueTestSession,
  issueTestSession,
  applyTestSession,
  getPendingMagicLink,
  deliverMagicLink,
  onState,
  requestTimeoutMs = 20_000,
  closeTimeoutMs = 20_000,
}: AccountWindowsOptions) {
  const preferencesFile = join(profile.userDataDirectory, "account-window.json");
  let developmentMode = readSaved(preferencesFile).developmentMode === true;
  /** The last owner state received from the parent; used only in a child. */
  let ownerAvailable = false;
  let disposed = false;
  const ownerState = () => ({available: canIssueTestSession()});

  const children = createAccountWindowChildren({
    app,
    profile,
    environment,
    startProcess,
    handleRequest: handleChildRequest,
    ownerState,
    requestTimeoutMs,
    closeTimeoutMs,
  });
  const toParent =
    profile.isChild && parent.connected
      ? openProcessChannel({
          peer: parent,
          handleRequest: handleParentRequest,
          onClosed: () => {
            if (!disposed) publish();
          },
          requestTimeoutMs,
        })
      : null;

  async function requestParent(operation: string, value?: unknown): Promise<unknown> {
    if (!toParent) throw new Error("The original Lumora window is no longer connected.");
    return toParent.request(operation, value);
  }

  function getState(): AccountWindowState {
    return {
      windowId: profile.windowId,
      developmentMode,
      isPrimaryWindow: !profile.isChild,
      canUseTestAccounts: profile.isChild
        ? ownerAvailable && toParent?.isConnected() === true
        : canIssueTestSession(),
    };
  }

  function publish(): AccountWindowState {
    const state = getState();
    onState(state);
    return state;
  }

  async function setDevelopmentMode(enabled: unknown): Promise<AccountWindowState> {
    if (typeof enabled !== "boolean") throw new Error("Choose whether development mode is enabled.");
    await replacePrivateFile(preferencesFile, JSON.stringify({version: 1, developmentMode: enabled})).catch(
      () => {
        // The file system error would leak the path.
        throw new Error("Developer mode could not be updated.");
      },
    );
    developmentMode = enabled;
    return publish();
  }

  async function newWindow(): Promise<NewAccountWindow> {
    if (!profile.isChild) return {windowId: await children.openNext()};
    return {windowId: textOf(await requestParent("new-window"), "windowId") ?? ""};
  }

  /** Requests a test identity from the service on behalf of this process's regular account. */
  async function issue(slot: unknown): Promise<TestAccountSession> {
    if (!isSlot(slot)) throw new Error("Test accounts are unavailable.");
    if (!canIssueTestSession()) throw new Error(TEST_ERRORS.sign_in);
    const session = await issueTestSession(slot).catch(error => {
      if (error instanceof Error && TEST_ERROR_TEXTS.has(error.message)) throw error;
      throw new Error(
        "Test account sign-in could not be completed. Use your original signed-in account window and try again.",
      );
    });
    if (!isSession(session)) throw new Error("Test account sign-in could not be completed.");
    return session;
  }

  async function signInTestIdentity(slot: unknown): Promise<TestAccountSignIn> {
    if (!developmentMode) throw new Error("Enable development mode in this window first.");
    if (!isSlot(slot)) throw new Error("Choose test account 1 or 2.");
    if (profile.isChild) {
      const session = await requestParent("test-session", {slot});
      if (!isSession(session)) throw new Error("Test account sign-in could not be completed.");
      await applyTestSession(session);
      return {openedWindow: false};
    }
    const session = await issue(slot);
    const child = await children.open(`test-${slot}`);
    await child.request("test-account", {slot, session});
    await child.request("focus");
    return {openedWindow: true};
  }

  function ownRequest(): {requestId: string} | null {
    const pending = getPendingMagicLink();
    return pending && {requestId: pending.requestId};
  }

  /** Delivers a sign-in link if it matches this process's pending request. */
  function deliverOwn(url: unknown): boolean {
    const link = parseMagicLink(url);
    if (!link || typeof url !== "string" || ownRequest()?.requestId !== link.requestId) return false;
    deliverMagicLink(url);
    return true;
  }

  /** Routes a sign-in link to the process that requested it. Returns false if there is none. */
  async function routeMagicLink(url: unknown): Promise<boolean> {
    const link = parseMagicLink(url);
    if (!link) return false;
    if (profile.isChild)
      return toParent?.isConnected() === true && (await requestParent("route-auth", url)) === true;
    if (deliverOwn(url)) return true;
    for (const child of children.channels()) {
      const requestId = textOf(await child.request("pending-auth").catch(() => null), "requestId");
      if (requestId === link.requestId) return (await child.request("deliver-auth", url)) === true;
    }
    return false;
  }

  /** Runs in a child. */
  async function handleParentRequest(operation: string, value: unknown): Promise<unknown> {
    switch (operation) {
      case "owner-state":
        ownerAvailable = fieldOf(value, "available") === true;
        publish();
        return true;
      case "focus":
        focusWindow();
        return true;
      case "pending-auth":
        return ownRequest();
      case "deliver-auth":
        return deliverOwn(value);
      case "test-account": {
        const session = fieldOf(value, "session");
        if (!isSlot(fieldOf(value, "slot")) || !isSession(session)) throw new Error("Invalid test account.");
        await setDevelopmentMode(true);
        await applyTestSession(session);
        return true;
      }
      case "quit":
        return quit();
      default:
        throw new Error("Unsupported account window action.");
    }
  }

  /** Runs in the primary process. */
  async function handleChildRequest(operation: string, value: unknown): Promise<unknown> {
    switch (operation) {
      case "new-window":
        return newWindow();
      case "test-session":
        return issue(fieldOf(value, "slot"));
      case "route-auth":
        return routeMagicLink(value);
      default:
        throw new Error("Unsupported account window action.");
    }
  }

  return {
    getState,
    newWindow,
    setDevelopmentMode,
    signInTestIdentity,
    routeMagicLink,

    menuItems: (): MenuItemConstructorOptions[] => [
      {
        id: "account-window-new",
        label: "New Window for Another Account",
        accelerator: "CommandOrControl+Shift+N",
        click: () => {
          newWindow().catch(() => {
            // A menu item has nowhere to show the error.
          });
        },
      },
      {type: "separator"},
      {
        id: "account-window-development",
        label: "Enable development mode",
        type: "checkbox",
        checked: developmentMode,
        click: item => {
          setDevelopmentMode(item.checked).catch(() => {
            item.checked = developmentMode;
          });
        },
      },
    ],

    /** Closes all child processes and rejects new windows until `acceptWindows` is called. */
    closeChildren: () => children.closeAll(),
    acceptWindows: children.accept,
    hasChildren: () => children.channels().length > 0,

    /** In a child, notifies the parent that start-up has finished. */
    markReady(): void {
      toParent?.announceReady().catch(() => {
        // The parent has exited; this window keeps running without it.
      });
    },

    /** Notifies the windows of every account whether test accounts are available. */
    refreshOwnerState(): AccountWindowState {
      for (const child of children.channels())
        child.request("owner-state", ownerState()).catch(() => {
          // The child is closing and no longer needs the state.
        });
      return publish();
    },

    dispose(): void {
      disposed = true;
      toParent?.close();
      children.dispose();
    },
  };
}
