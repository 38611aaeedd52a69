/**
 * What a test decides before the program starts. It travels in one environment variable whose name the shell
 * hands on to the further processes that it starts.
 */
export interface RuntimeSettings {
  readonly version?: string;
  readonly isPackaged?: boolean;
  /** The private socket on which a test steers this process; without one it runs on its own. */
  readonly controlSocket?: string;
  /** Turns the system's encrypted store on: what is written with one phrase is read with the same phrase. */
  readonly storePhrase?: string;
  /** Simulates Wayland, where a hidden window may never emit `ready-to-show`. */
  readonly isWayland?: boolean;
}

export const SETTINGS_VARIABLE = "LUMORA_RUNTIME_SETTINGS";
/** Read by the executable: a certificate file that Node trusts, and the program that a packaged start runs. */
export const CERTIFICATE_VARIABLE = "LUMORA_RUNTIME_CERTIFICATE";
export const PROGRAM_VARIABLE = "LUMORA_RUNTIME_PROGRAM";

export function readSettings(): RuntimeSettings {
  return JSON.parse(process.env[SETTINGS_VARIABLE] || "{}");
}
