import {spawn} from "node:child_process";
import {OTHER_WINDOW_EDITS} from "#shared/bridge/windows.ts";
import {withTimeout} from "#shared/with-timeout.ts";
import type {App} from "../electron-types.ts";
import {type AccountWindowProfile, accountWindowEnvironment} from "./account-window-profile.ts";
import {type ChannelPeer, openProcessChannel, type ProcessChannel} from "./process-channel.ts";

/** The subset of Node's `ChildProcess` that is used here. */
export interface AccountWindowProcess extends ChannelPeer {
  once(event: "exit" | "error", listener: (codeOrError: unknown) => void): unknown;
}

export type StartProcess = (
  args: readonly string[],
  environment: Record<string, string>,
) => AccountWindowProcess;

/**
 * Not `runProcess`: a window needs an IPC channel, may outlive this process, and is asked to quit, never killed. The
 * channel is not descriptor 3, which Chromium uses itself on Linux.
 */
export const startApplication: StartProcess = (args, env) =>
  spawn(process.execPath, args, {env, stdio: ["ignore", "ignore", "ignore", "ignore", "ipc"]});

export interface AccountWindowChildrenOptions {
  readonly app: Pick<App, "isPackaged" | "getAppPath">;
  readonly profile: Pick<AccountWindowProfile, "baseDirectory">;
  readonly environment: NodeJS.ProcessEnv;
  readonly startProcess: StartProcess;
  /** Handles a request from a child. */
  readonly handleRequest: (operation: string, value: unknown) => unknown;
  /** Sent to a child before it counts as open. */
  readonly ownerState: () => object;
  readonly requestTimeoutMs: number;
  readonly closeTimeoutMs: number;
}

interface Child {
  readonly channel: ProcessChannel;
  readonly ready: Promise<void>;
  readonly exit: Promise<void>;
}

const MAX_WINDOW_NUMBER = 9999;
const UNFINISHED = "The account window did not finish opening.";

/** A child exits with this code when another process holds the single-instance lock on its user-data folder. */
export const PROFILE_LOCKED_EXIT_CODE = 75;

class ProfileLockedError extends Error {}

/** The user kept unsaved edits in an account window that was asked to quit. */
export class AccountWindowKeptError extends Error {
  override message = OTHER_WINDOW_EDITS;
}

const isCertificateSwitch = (argument: string) =>
  argument.startsWith("--ignore-certificate-errors-spki-list=");

/** Manages the child processes of account windows, from spawn to exit. */
export function createAccountWindowChildren({
  app,
  profile,
  environment,
  startProcess,
  handleRequest,
  ownerState,
  requestTimeoutMs,
  closeTimeoutMs,
}: AccountWindowChildrenOptions) {
  const children = new Map<string, Child>();
  let accepting = true;
  let closing: Promise<void> | null = null;

  function start(id: string): Child {
    let child: AccountWindowProcess;
    try {
      child = startProcess(
        app.isPackaged ? [] : [app.getAppPath(), ...process.argv.filter(isCertificateSwitch)],
        accountWindowEnvironment(environment, profile, id),
      );
    } catch {
      throw new Error("The new account window could not be opened.");
    }
    const ready = Promise.withResolvers<void>();
    const exit = Promise.withResolvers<void>();
    const unfinished = () => ready.reject(new Error(UNFINISHED));

    const channel = openProcessChannel({
      peer: child,
      handleRequest,
      onReady: () => {
        channel.request("owner-state", ownerState()).then(() => ready.resolve(), unfinished);
      },
      requestTimeoutMs,
    });
    const record: Child = {
      channel,
      ready: withTimeout(ready.promise, requestTimeoutMs, UNFINISHED),
      exit: exit.promise,
    };
    const ended = (codeOrError: unknown) => {
      const locked = codeOrError === PROFILE_LOCKED_EXIT_CODE;
      ready.reject(locked ? new ProfileLockedError() : new Error("The account window closed."));
      if (children.get(id) === record) children.delete(id);
      channel.close();
      exit.resolve();
    };
    child.once("exit", ended);
    child.once("error", ended);
    // Registered synchronously, so that a concurrent open takes the next number.
    children.set(id, record);
    return record;
  }

  /** Opens the window with this id, or focuses it if it is already running. */
  async function open(id: string): Promise<ProcessChannel> {
    if (!accepting) throw new Error("Lumora is closing its account windows.");
    const running = children.get(id);
    if (running) {
      await running.ready;
      await running.channel.request("focus");
      return running.channel;
    }
    const child = start(id);
    try {
      await child.ready;
    } catch (cause) {
      await close(child).catch(() => {
        // The child stays registered, so the next quit retries.
      });
      throw new Error("The new account window did not finish opening. Try again.", {cause});
    }
    return child.channel;
  }

  async function close({channel, exit}: Child): Promise<void> {
    const kept = Promise.withResolvers<never>();
    channel.request("quit").then(
      quits => {
        if (quits === false) kept.reject(new AccountWindowKeptError());
      },
      () => {
        // Only the exit matters; the child may exit before it responds.
      },
    );
    await withTimeout(
      Promise.race([exit, kept.promise]),
      closeTimeoutMs,
      "An account window is still stopping. Close it before quitting or updating Lumora.",
    );
  }

  /** Allows new windows again after `closeAll`. */
  function accept(): void {
    accepting = true;
    closing = null;
  }

  return {
    open,

    /** Opens a window with the lowest free number. */
    async openNext(): Promise<string> {
      for (let number = 1; number <= MAX_WINDOW_NUMBER; number += 1) {
        const id = `window-${number}`;
        if (children.has(id)) continue;
        try {
          await open(id);
          return id;
        } catch (error) {
          // A window that outlived a killed primary process still uses this folder. Electron has no API to
          // test another folder's lock, so the child finds out by starting.
          if (!(error instanceof Error && error.cause instanceof ProfileLockedError)) throw error;
        }
      }
      throw new Error("Close an account window before opening another.");
    },

    /** In spawn order. */
    channels: () => [...children.values()].map(child => child.channel),

    /** Closes all children. New ones are rejected until `accept` is called or closing times out. */
    closeAll(): Promise<void> {
      accepting = false;
      closing ??= Promise.all([...children.values()].map(close)).then(
        () => {},
        error => {
          accept();
          throw error;
        },
      );
      return closing;
    },
    accept,

    dispose(): void {
      accepting = false;
      for (const {channel} of children.values()) channel.close();
    },
  };
}
