import {OTHER_WINDOW_EDITS} from "#shared/bridge/windows.ts";
import type {Schedule} from "#shared/schedule.ts";
import type {WindowPage} from "../platform-window.ts";
import {isAlive, isClosing, type WindowRecord} from "../records.ts";
import type {WindowList} from "../window-list.ts";
import type {OperationQueue, QuitProgress, RunningOperation} from "./operation-queue.ts";
import type {PrepareProtocol} from "./prepare-protocol.ts";
import type {Reloads} from "./reloads.ts";

export interface AccountChangesOptions {
  readonly list: WindowList;
  readonly quit: QuitProgress;
  readonly queue: OperationQueue;
  readonly protocol: PrepareProtocol;
  readonly reloads: Reloads;
  readonly accountHoldMs: number;
  readonly schedule: Schedule;
}

/** Prepared windows that are waiting for another window to change the account. */
interface AccountHold {
  readonly initiator: WindowRecord | undefined;
  readonly records: readonly WindowRecord[];
  readonly stopTimer: () => void;
  /** The change is running; only its completion ends the hold. */
  committing: boolean;
}

/** The vault operations needed to expire a token. */
export interface ExpiringVault {
  current(): string | null | undefined;
  clear(): Promise<unknown>;
}

/** All windows share one account: when one changes it, the others are prepared before and closed after. */
export function createAccountChanges({
  list,
  quit,
  queue,
  protocol,
  reloads,
  accountHoldMs,
  schedule,
}: AccountChangesOptions) {
  let hold: AccountHold | undefined;

  /** Clears the hold; the caller is responsible for its windows. */
  function endHold(): void {
    hold?.stopTimer();
    hold = undefined;
  }

  function cancelHold(): void {
    if (!hold || hold.committing) return;
    const {records} = hold;
    endHold();
    reloads.reloadAll({only: records});
  }

  function participating(record: WindowRecord): boolean {
    const running = queue.running();
    return (
      hold?.records.includes(record) === true ||
      (running?.kind === "account" && running.participants.has(record))
    );
  }

  /** Prepares every window except the initiator. Returns false if one keeps its unsaved edits. */
  async function prepareOthers(
    operation: RunningOperation<"account">,
    initiator: WindowRecord | undefined,
  ): Promise<boolean> {
    // The initiator is already prepared for another window's change and will close or reload with it.
    if (initiator && participating(initiator)) return false;
    const others = () => list.staying().filter(record => record !== initiator);
    if (!(await protocol.guard(operation, others))) {
      protocol.resumeWindows(operation.participants);
      return false;
    }
    const finished = [...operation.participants].map(record => protocol.finish(operation, record));
    operation.endGuard();
    await Promise.all(finished);
    return true;
  }

  /** Closes every window except the initiator, including newly opened ones. */
  function closeOthers(initiator: WindowRecord | undefined): void {
    endHold();
    reloads.closeWithoutPrepare(list.staying().filter(record => record !== initiator));
  }

  /** Closes the prepared windows if the change succeeds, and resumes them if it fails. */
  async function commitFor<Value>(
    initiator: WindowRecord | undefined,
    prepared: Iterable<WindowRecord>,
    commit: () => Value | Promise<Value>,
  ): Promise<Value> {
    try {
      const value = await commit();
      closeOthers(initiator);
      return value;
    } catch (error) {
      reloads.reloadAll({only: prepared});
      throw error;
    }
  }

  return {
    endHold,
    participating,
    accountHeld: () => hold !== undefined,

    /** Cancels the change when its initiating renderer closes, crashes or navigates. */
    initiatorLeft(record: WindowRecord): void {
      if (hold?.initiator === record) cancelHold();
    },

    async prepareAccountChange(contents: WindowPage): Promise<{readonly ok: boolean} | false> {
      const initiator = list.bySender(contents);
      if (hold && hold.initiator === initiator) return {ok: true};
      const document = initiator?.document;
      return queue.run("account", async operation => {
        if (!(await prepareOthers(operation, initiator))) return {ok: false};
        endHold();
        const records = [...operation.participants].filter(isAlive);
        // Nothing would end the hold of a renderer that has left meanwhile.
        if (initiator && (!isAlive(initiator) || initiator.gone || initiator.document !== document)) {
          reloads.reloadAll({only: records});
          return {ok: false};
        }
        if (records.length > 0)
          hold = {initiator, records, stopTimer: schedule(cancelHold, accountHoldMs), committing: false};
        return {ok: true};
      });
    },

    cancelAccountChange(contents: WindowPage): boolean {
      if (!hold || hold.committing || hold.initiator !== list.bySender(contents)) return false;
      cancelHold();
      return true;
    },

    async changeAccount<Value>(
      contents: WindowPage | undefined,
      commit: () => Value | Promise<Value>,
    ): Promise<Value> {
      const initiator = contents ? list.bySender(contents) : list.lead();
      if (hold && hold.initiator === initiator) {
        const held = hold;
        held.committing = true;
        try {
          return await commitFor(initiator, held.records, commit);
        } finally {
          if (hold === held) endHold();
        }
      }
      // A renderer refuses to quit while it is signing out, and repeats the quit once that has succeeded.
      if (initiator && !isClosing(initiator)) await quit.preparing;
      const outcome = await queue.run("account", async operation => {
        if (!(await prepareOthers(operation, initiator))) throw new Error(OTHER_WINDOW_EDITS);
        return {value: await commitFor(initiator, operation.participants, commit)};
      });
      if (!outcome) throw new Error("Lumora is quitting.");
      return outcome.value;
    },

    /** Clears a token that the service rejected, unless a newer sign-in has replaced it. */
    async expire(contents: WindowPage, token: string, vault: ExpiringVault): Promise<boolean> {
      const record = list.bySender(contents);
      if (!record || participating(record)) return false;
      return queue.run("expire", async () => {
        if (!isAlive(record) || participating(record) || isClosing(record)) return false;
        if (vault.current() !== token) return false;
        await vault.clear();
        closeOthers(record);
        return true;
      });
    },
  };
}

export type AccountChanges = ReturnType<typeof createAccountChanges>;
