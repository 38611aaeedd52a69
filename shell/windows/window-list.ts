import type {BridgeEvents, EventChannel} from "#shared/bridge/contract.ts";
import type {WindowsState} from "#shared/bridge/windows.ts";
import type {WindowPage} from "./platform-window.ts";
import {holdsClaim, inFocusOrder, isAlive, isGoingAway, leadOf, type WindowRecord} from "./records.ts";

export interface WindowListOptions {
  readonly scheduleLayout: () => void;
  /** Told after every change; its failures are its own. */
  readonly onChange?: (() => void) | undefined;
}

/** Sends an event to one page. False when the page is going away and nobody is left to hear it. */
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

/** The registered windows in the order of their creation, and what each may know of the others. */
export function createWindowList({scheduleLayout, onChange}: WindowListOptions) {
  const records: WindowRecord[] = [];
  let focusClock = 0;

  const all = () => records.filter(isAlive);
  const staying = () => all().filter(record => !isGoingAway(record));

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
    /** The windows that no close or quit has taken. */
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

    /** Every change that other windows can see ends here. */
    changed({layout = true}: {readonly layout?: boolean} = {}): void {
      pushStates();
      if (layout) scheduleLayout();
      try {
        onChange?.();
      } catch {
        // A listener's trouble must not stop what changed the windows.
      }
    },

    /** Numbers the windows whose pages have the same title: Notes, Notes 2. */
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
