import type {DictationView} from "#shared/bridge/device.ts";
import {withTimeout} from "#shared/with-timeout.ts";
import type {WindowPage} from "#shell/windows/platform-window.ts";
import type {HelperOutput} from "./helper-output.ts";
import {type HelperProgram, type RunningHelper, startHelper} from "./helper-process.ts";

const OWNER_WATCH_MS = 250;
const CANCEL_GRACE_MS = 100;
const CONFIRMATION_MARGIN_MS = 2500;

const NO_TEXT = {interimText: "", finalText: ""};
const CANCELLED = {state: "cancelled", ...NO_TEXT, error: null} as const;

export interface EntryIdentity {
  readonly id: string;
  /** The SHA-256 of the account token. */
  readonly ownerKey: string;
  readonly locale?: string;
  readonly sender?: WindowPage;
}

export interface LaunchOptions extends HelperProgram {
  readonly checkHelper: (path: string) => Promise<void>;
  readonly currentOwnerKey: () => string | undefined;
  readonly durationMs: number;
}

export type DictationEntry = ReturnType<typeof createDictationEntry>;

/**
 * One request id: its view and, while it runs, its helper. An entry created as "cancelled" is the receipt of a cancel
 * that overtook its start; one created as "starting" must be launched.
 */
export function createDictationEntry(
  identity: EntryIdentity,
  state: "starting" | "cancelled",
  graceMs: number,
) {
  let view: DictationView = {id: identity.id, revision: 0, state, ...NO_TEXT, error: null};
  let cancelled = state === "cancelled";
  let exited = cancelled;
  let helper: RunningHelper | undefined;
  let finalText: string | undefined;
  let failure: string | undefined;
  const timers: {deadline?: NodeJS.Timeout; grace?: NodeJS.Timeout; ownerWatch?: NodeJS.Timeout} = {};
  const completion = Promise.withResolvers<void>();

  function change(fields: Partial<DictationView>): void {
    view = {...view, ...fields, revision: view.revision + 1};
  }

  function requestStop(): void {
    if (exited || view.state === "cancelled") return;
    change({state: "stopping"});
    if (!helper) {
      // Still launching: `launch` ends the entry instead of starting the helper.
      cancelled = true;
      return;
    }
    helper.send(cancelled ? "cancel" : "stop");
    timers.grace ??= setTimeout(helper.terminate, cancelled ? CANCEL_GRACE_MS : graceMs);
  }

  function requestCancel(): void {
    cancelled = true;
    requestStop();
  }

  function onOutput(output: HelperOutput): void {
    if (cancelled || failure !== undefined) return;
    switch (output.type) {
      case "interim":
        change({interimText: output.text});
        break;
      case "final":
        finalText = output.text;
        requestStop();
        break;
      case "error":
        failure = output.message;
        requestStop();
        break;
      case "violation":
        failure = output.message;
        helper?.terminate();
        break;
      case "state":
        if (output.state === "cancelled") cancelled = true;
        else if (view.state !== "stopping") change({state: output.state});
    }
  }

  function finish(exitCode: number | null): void {
    exited = true;
    for (const timer of Object.values(timers)) clearTimeout(timer);
    if (cancelled) change(CANCELLED);
    else if (finalText !== undefined && exitCode === 0 && failure === undefined)
      change({state: "complete", interimText: "", finalText});
    else
      change({
        state: "error",
        error: failure || "On-device dictation stopped unexpectedly. Your existing message is unchanged.",
      });
    // From here on only the view holds speech.
    finalText = undefined;
    helper = undefined;
    completion.resolve();
  }

  return {
    ...identity,
    view: (): DictationView => ({...view}),
    hasExited: () => exited,
    requestStop,
    clearTexts: () => change(NO_TEXT),
    /** Turns an exited or cancelled entry into a receipt without speech, even if its helper is still running. */
    clearOutcome: () => change(CANCELLED),

    async launch({checkHelper, currentOwnerKey, durationMs, ...program}: LaunchOptions): Promise<void> {
      const isHelperValid = await checkHelper(program.helperPath).then(
        () => true,
        () => false,
      );
      const ownerKey = currentOwnerKey();
      if (!isHelperValid || ownerKey === undefined)
        failure = "On-device dictation could not start. Update Lumora and check its macOS permissions.";
      else if (ownerKey !== identity.ownerKey) cancelled = true;
      if (cancelled || failure !== undefined) return finish(1);

      helper = startHelper(program, identity.locale, onOutput);
      void helper.exited.then(finish);
      timers.deadline = setTimeout(requestStop, durationMs);
      timers.ownerWatch = setInterval(() => {
        if (currentOwnerKey() !== identity.ownerKey) requestCancel();
      }, OWNER_WATCH_MS);
    },

    /** Resolves when the helper has exited, and throws if that takes too long. */
    async cancel(): Promise<void> {
      if (exited) return;
      requestCancel();
      await withTimeout(
        completion.promise,
        graceMs + CONFIRMATION_MARGIN_MS,
        "Could not confirm that dictation stopped. Close Lumora before trying again.",
      );
    },
  };
}
