import type {BridgeEvents, EventChannel} from "#shared/bridge/contract.ts";
import type {WindowsState} from "#shared/bridge/windows.ts";
import type {WindowPage} from "./platform-window.ts";
import {holdsClaim, inFocusOrder, isAlive, isClosing, leadOf, type WindowRecord} from "./records.ts";

export interface WindowListOptions {
  readonly scheduleLayout: () => void;
  /** Called after every change; exceptions are ignored. */
  readonly onChange?: (() => void) | undefined;
}

/** Sends an IPC event to one renderer. Returns false if the renderer is being destroyed. */
export function sendTo<Channel extends EventChannel>(
  record: WindowRecord,
  channel: Channel,
  payload: BridgeEvents[Channel],
): boolean {
  try {
    record.contents.send(channel, payload);
    return true;
  } catch {
    return false;
  }
}

/** The registered windows in creation order. Keeps each renderer informed about the others. */
export function createWindowList({scheduleLayout, onChange}: WindowListOptions) {
  const records: WindowRecord[] = [];
  let focusClock = 0;

  const all = () => records.filter(isAlive);
  const staying = () => all().filter(record => !isClosing(record));

  function windowsState(contents: WindowPage): WindowsState {
    const others = staying().filter(record => record.contents !== contents);
    const claims = others.flatMap(record =>
      record.projectId !== undefined && holdsClaim(record)
        ? [{projectId: record.projectId, visible: record.window.isVisible() && !record.window.isMinimized()}]
        : [],
    );
    return {count: others.length, claims};
  }

  function pushStates(): void {
    for (const record of all()) {
      const state = windowsState(record.contents);
      const text = JSON.stringify(state);
      if (text === record.pushed) continue;
      record.pushed = text;
      sendTo(record, "kivo:windows:changed", state);
    }
  }

  function show(record: WindowRecord): void {
    if (!isAlive(record)) return;
    if (record.window.isMinimized()) record.window.restore();
    record.window.show();
    record.window.focus();
  }

  return {
    all,
    /** The windows that are not closing. */
    staying,
    show,
    windowsState,
    lead: () => leadOf(records),
    bySender: (contents: WindowPage) => all().find(record => record.contents === contents),
    add: (record: WindowRecord) => {
      records.push(record);
    },
    remove: (record: WindowRecord) => {
      records.splice(records.indexOf(record), 1);
    },
    nextFocus: () => ++focusClock,

    /** Must be called after every change that is visible to other windows. */
    changed({layout = true}: {readonly layout?: boolean} = {}): void {
      pushStates();
      if (layout) scheduleLayout();
      try {
        onChange?.();
      } catch {
        // A throwing listener must not abort the operation.
      }
    },

    /** Numbers windows with the same title: Notes, Notes 2. */
    retitle(): void {
      const seen = new Map<string, number>();
      for (const record of all()) {
        if (record.gone || record.baseTitle === "") continue;
        const count = (seen.get(record.baseTitle) ?? 0) + 1;
        seen.set(record.baseTitle, count);
        const title = count === 1 ? record.baseTitle : `${record.baseTitle} ${count}`;
        if (title === record.title) continue;
        record.title = title;
        record.window.setTitle(title);
      }
    },

    focusRecent(contents: WindowPage): boolean {
      const recent = inFocusOrder(staying()).find(record => record.contents !== contents);
      if (recent) show(recent);
      return recent !== undefined;
    },

    broadcast<Channel extends EventChannel>(channel: Channel, payload: BridgeEvents[Channel]): void {
      for (const record of all()) sendTo(record, channel, payload);
    },
  };
}

export type WindowList = ReturnType<typeof createWindowList>;
