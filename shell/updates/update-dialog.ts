/*
 * Builds one message box from the native and interface states and runs the action behind the
 * pressed button. Each call reads the states anew, derives the offers and text from them, and
 * waits for the answer. A downloaded native update takes precedence over a staged interface.
 */
import {PRODUCT_NAME} from "../configuration.ts";
import type {MessageBoxOptions} from "../electron-types.ts";
import type {UpdateActions} from "./update-actions.ts";
import type {Updaters} from "./updaters.ts";

export interface UpdateDialogOptions {
  readonly updaters: Updaters;
  readonly actions: Pick<
    UpdateActions,
    "pinnedRoot" | "installNativeUpdate" | "applyRendererUpdate" | "useBuiltInRenderer"
  >;
  /** Shows a message box over the lead window and returns the index of the pressed button. */
  readonly showMessageBox: (message: MessageBoxOptions) => Promise<number>;
}

const DATA_KEPT_NOTICE = "Hosted runs continue. Your account, invitations and saved projects stay in place.";

/** The dialog that shows the installed versions and the available update actions. */
export function createUpdateDialog({updaters, actions, showMessageBox}: UpdateDialogOptions) {
  let open = false;

  return {
    async showUpdateStatus(): Promise<void> {
      const native = updaters.native?.getState();
      // Without a native updater there is no version to show. A request made while the box is open
      // is dropped, not queued.
      if (open || !native) return;
      const interfaceState = updaters.interface?.getState();
      const pinned = actions.pinnedRoot();
      const ready = native.status === "ready";
      const staged = !ready && interfaceState?.status === "staged";
      // Chooses the headline: the interface message, unless a native update is ready or the
      // interface updater is missing or disabled.
      const aboutInterface = !ready && interfaceState && interfaceState.status !== "disabled";

      // Buttons are made from this filtered list in the same order, so the pressed index finds its
      // action. With a staged update and nothing pinned, index 1 is "Reload now". OK must stay
      // first, because index 0 is both default and cancel.
      const offers = [
        {label: "OK", run: async () => false},
        ready && {label: "Restart and install", run: actions.installNativeUpdate},
        staged && {label: "Reload now", run: actions.applyRendererUpdate},
        pinned && {label: "Use built-in interface", run: actions.useBuiltInRenderer},
      ].filter(offer => !!offer);
      const lines = [
        `Installed version: ${native.version}`,
        `Interface: ${pinned ? `${pinned.version} (update)` : `${native.version} (built-in)`}`,
        aboutInterface ? native.status === "error" && native.message : interfaceState?.message,
        ready &&
          `Restarting installs the update and temporarily disconnects the desktop. ${DATA_KEPT_NOTICE}`,
        (staged || pinned) &&
          `Reloading the interface temporarily disconnects the desktop. ${DATA_KEPT_NOTICE}`,
        "Update channel: Beta",
      ];
      open = true;
      const pressed = await showMessageBox({
        type: native.status === "error" || interfaceState?.status === "error" ? "warning" : "info",
        title: `${PRODUCT_NAME} updates`,
        message: (aboutInterface ? interfaceState : native).message,
        detail: lines.filter(line => !!line).join("\n"),
        buttons: offers.map(offer => offer.label),
        defaultId: 0,
        cancelId: 0,
        noLink: true,
      }).finally(() => {
        // Cleared when the box closes, even on failure, and before the action runs, so a slow
        // reload doesn't block the dialog.
        open = false;
      });
      await offers[pressed]?.run();
    },
  };
}
