import type {PlatformWindow} from "./platform-window.ts";

/**
 * Calls `listener` once, when a hidden window can be shown. On Wayland a hidden window may never paint and so never
 * emit `ready-to-show`; on Linux `did-finish-load` therefore counts too, whichever comes first.
 */
export function onceReadyToShow(window: PlatformWindow, listener: () => void): void {
  let called = false;
  const callOnce = () => {
    if (called) return;
    called = true;
    listener();
  };
  window.once("ready-to-show", callOnce);
  if (process.platform === "linux") window.webContents.on("did-finish-load", callOnce);
}
