import type {InterfaceHealth} from "../windows/window-wiring.ts";
import type {InterfaceUpdateController} from "./interface/renderer-updater.ts";
import type {DesktopUpdateController} from "./native/updater.ts";

type CommonOperation = "check" | "getState" | "start" | "stop";

/** What the menu, the windows and the quit path need of each updater. */
export type NativeUpdater = Pick<DesktopUpdateController, CommonOperation | "install">;
export type InterfaceUpdater = InterfaceHealth &
  Pick<InterfaceUpdateController, CommonOperation | "activeRoot" | "apply" | "useBuiltIn">;

/** Both are null until Electron is ready. */
export interface Updaters {
  native: NativeUpdater | null;
  interface: InterfaceUpdater | null;
}
