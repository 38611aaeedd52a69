/** Set by a test before launch. Passed in one environment variable, which account-window processes inherit. */
export interface RuntimeSettings {
  readonly version?: string;
  readonly isPackaged?: boolean;
  /** Simulates macOS, running from this signed `.app` folder. */
  readonly macBundle?: string;
  /** Path of the socket through which a test controls this process. Without it, the app runs standalone. */
  readonly controlSocket?: string;
  /** Enables `safeStorage`, with a key derived from this passphrase. */
  readonly storePhrase?: string;
  /** Simulates Wayland, where a hidden window may never emit `ready-to-show`. */
  readonly isWayland?: boolean;
}

export const SETTINGS_VARIABLE = "LUMORA_RUNTIME_SETTINGS";
/** Read by the launcher script: a CA file for Node to trust, and the package folder of a packaged app. */
export const CERTIFICATE_VARIABLE = "LUMORA_RUNTIME_CERTIFICATE";
export const PROGRAM_VARIABLE = "LUMORA_RUNTIME_PROGRAM";

export function readSettings(): RuntimeSettings {
  return JSON.parse(process.env[SETTINGS_VARIABLE] || "{}");
}
