import type {InterfaceUpdateState, NativeUpdateState} from "#shared/bridge/updates.ts";
import type {ActiveInterfaceRoot} from "../windows/interface/interface-files.ts";
import type {InterfaceHealth} from "../windows/window-wiring.ts";

interface Updater<State> {
  /** Checks for an update, downloads it if there is one, and returns the resulting state. */
  check(): Promise<State>;
  getState(): State;
  /** Starts the periodic checks. */
  start(): Promise<unknown>;
  /** A stopped updater cannot be restarted. */
  stop(): void;
}

/** Replaces the whole application with a signed installer. */
export interface NativeUpdater extends Updater<NativeUpdateState> {
  /** Quits and installs; returns false if the install could not start. */
  install(): boolean | Promise<boolean>;
}

/** Replaces only the renderer bundle with a signed package. */
export interface InterfaceUpdater extends Updater<InterfaceUpdateState>, InterfaceHealth {
  initialize(): Promise<unknown>;
  activeRoot(): ActiveInterfaceRoot | null;
  apply(): Promise<boolean>;
  useBuiltIn(): Promise<boolean>;
}

/** Both are null until Electron is ready. */
export interface Updaters {
  native: NativeUpdater | null;
  interface: InterfaceUpdater | null;
}
