/*
 * Maps each situation of the interface updater to a partial state with a status and a message for
 * the user. Situations that need no data are plain objects, and the others are functions of a
 * version, a percentage or a flag. What a patch leaves out matters as much as what it sets,
 * because omitted fields survive the merge.
 */
import type {InterfaceUpdateState} from "#shared/bridge/updates.ts";

export type StatePatch = Partial<InterfaceUpdateState>;

/**
 * The explicit `undefined` values name the fields, so spreading this into a patch clears an old
 * version and percentage. Omitting them would leave stale values on display.
 */
const NOTHING_PENDING = {latestVersion: undefined, percent: undefined};

/** The patches that the interface updater publishes. A field that a patch does not name keeps its value. */
export const STATES = {
  idle: {
    ...NOTHING_PENDING,
    status: "idle",
    message: "Interface updates download automatically. You choose when to reload.",
  },
  storageUnavailable: {
    ...NOTHING_PENDING,
    status: "error",
    message: "Interface update storage is unavailable. The built-in interface is active.",
  },
  checking: {status: "checking", percent: undefined, message: "Checking for interface updates…"},
  upToDate: {...NOTHING_PENDING, status: "current", message: "You have the latest interface."},
  needsNewerApp: {
    ...NOTHING_PENDING,
    status: "current",
    message: "A newer interface needs a newer version of the app.",
  },
  checkFailed: {
    status: "error",
    percent: undefined,
    message:
      "The interface update could not be checked or downloaded. Your current interface is unchanged. Try again later.",
  },
  downloading: (version: string, percent: number): StatePatch => ({
    status: "downloading",
    latestVersion: version,
    percent,
    message: "Downloading the interface update. You can keep working.",
  }),
  staged: (version: string): StatePatch => ({
    status: "staged",
    latestVersion: version,
    percent: 100,
    message: `Interface ${version} is ready. Reload when you’re ready to use it.`,
  }),
  // Clears the percentage but keeps the version, since the new interface is not on screen until a
  // reload.
  applied: (version: string): StatePatch => ({
    status: "applied",
    latestVersion: version,
    percent: undefined,
    message: `Interface ${version} is applied and loads with the next reload.`,
  }),
  healthy: (version: string): StatePatch => ({
    ...NOTHING_PENDING,
    status: "current",
    message: `Interface ${version} is active.`,
  }),
  // Null means that no earlier version is left to return to, so the message names the built-in
  // interface.
  quarantined: (fallback: string | null): StatePatch => ({
    ...NOTHING_PENDING,
    status: "error",
    message: `The interface update could not start and was removed. The ${fallback ? "previous" : "built-in"} interface is active.`,
  }),
  // Leaves `latestVersion` unnamed, so a version that is still staged stays visible.
  builtIn: (hasStaged: boolean): StatePatch => ({
    status: hasStaged ? "staged" : "idle",
    percent: undefined,
    message: "The built-in interface is active.",
  }),
} as const;
