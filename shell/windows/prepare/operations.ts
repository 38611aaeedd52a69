import {OTHER_WINDOW_EDITS} from "#shared/bridge/windows.ts";
import {isAlive, isClosing, type WindowRecord} from "../records.ts";
import type {WindowList} from "../window-list.ts";
import type {AccountChanges} from "./account-change.ts";
import {isQuitting, type OperationQueue, type QuitProgress} from "./operation-queue.ts";
import type {PrepareProtocol} from "./prepare-protocol.ts";
import {allowClose, type Reloads} from "./reloads.ts";

export interface OperationsOptions {
  readonly list: WindowList;
  readonly quit: QuitProgress;
  readonly queue: OperationQueue;
  readonly protocol: PrepareProtocol;
  readonly reloads: Reloads;
  readonly accounts: AccountChanges;
}

/** User-requested closes and reloads, and update reloads. */
export function createOperations({list, quit, queue, protocol, reloads, accounts}: OperationsOptions) {
  /** Windows with a user-requested reload in progress. */
  const reloading = new Set<WindowRecord>();

  function prepareClose(record: WindowRecord): Promise<boolean> {
    return queue.run("close", async operation => {
      if (!(await protocol.guard(operation, () => [record]))) {
        protocol.resumeWindows([record]);
        return false;
      }
      const finished = protocol.finish(operation, record);
      // The window is hidden and finishes on its own; the next operation need not wait for it.
      operation.leaveQueue();
      await finished;
      return true;
    });
  }

  async function close(record: WindowRecord): Promise<void> {
    if (!(await prepareClose(record))) return;
    await quit.preparing;
    // A committed quit closes every window itself.
    if (quit.committed || !isAlive(record)) return;
    allowClose(record);
    record.window.close();
  }

  function reload(record: WindowRecord): Promise<unknown> {
    return queue.run("reload", async operation => {
      // A held window must stay inert until the account change that it waits for has ended.
      if (!isAlive(record) || isClosing(record) || accounts.participating(record)) return;
      if (!(await protocol.guard(operation, () => [record]))) return protocol.resumeWindows([record]);
      operation.endGuard();
      // A renderer that is still loading may be blocked by its entry script.
      const isHung = record.unresponsive || !record.loaded;
      if (!isHung) await protocol.finish(operation, record);
      reloads.reloadAll({only: [record], inPlace: true, terminate: isHung});
    });
  }

  return {
    /** Reloads a window unless its renderer keeps unsaved edits. */
    requestReload(record: WindowRecord): void {
      if (reloading.has(record)) return;
      reloading.add(record);
      void reload(record).finally(() => reloading.delete(record));
    },

    /** Closes a window unless its renderer keeps unsaved edits. */
    requestClose(record: WindowRecord): void {
      if (record.closing || isQuitting(quit)) return;
      record.closing = close(record).finally(() => {
        record.closing = undefined;
      });
    },

    prepareReload<Value>(
      action: () => Value | Promise<Value>,
      {reload = "always"}: {readonly reload?: "always" | "on-failure"} = {},
    ): Promise<Value | false> {
      return queue.run("reload", async operation => {
        // Windows held for an account change are already prepared; they reload with the others.
        accounts.endHold();
        const accepted = await protocol.guard(operation, list.staying);
        const participants = [...operation.participants];
        if (!accepted) {
          const inert = participants.filter(record => record.prepared);
          protocol.resumeWindows(participants.filter(record => !record.prepared));
          reloads.reloadAll({only: inert});
          throw new Error(OTHER_WINDOW_EDITS);
        }
        const finished = participants.map(record => protocol.finish(operation, record));
        // An installer quits the application itself, so a concurrent quit waits for its outcome.
        if (reload === "always") operation.endGuard();
        await Promise.all(finished);
        await Promise.all(list.all().map(record => record.finishing));
        let value: Value;
        try {
          value = await action();
        } catch (error) {
          reloads.reloadAll();
          throw error;
        }
        if (reload === "always" || !value) reloads.reloadAll();
        return value;
      });
    },
  };
}

export type Operations = ReturnType<typeof createOperations>;
