/*
 * Decides from the environment which account window this process is and where its data lives, and
 * builds the environment that gives a child the same answer. The two functions mirror each other:
 * the id and base folder written by `accountWindowEnvironment` are what
 * `resolveAccountWindowProfile` reads in the child. Both check the id and derive the folder in the
 * same way, so parent and child agree on the path.
 */
import {join, resolve} from "node:path";
import {STORAGE_NAME} from "../configuration.ts";
import type {App} from "../electron-types.ts";

/** Identifies this process as the primary one or as a child with its own user-data folder. */
export interface AccountWindowProfile {
  readonly windowId: string;
  readonly isChild: boolean;
  /**
   * Shared by the primary process and its children. In the primary it is also the user-data
   * folder.
   */
  readonly baseDirectory: string;
  readonly userDataDirectory: string;
}

/**
 * Allows window-1 to window-9999, test-1 and test-2. The id becomes a folder name, so separators
 * and ".." must not match.
 */
const CHILD_ID = /^(?:window-[1-9][0-9]{0,3}|test-[12])$/;

const childDirectory = (baseDirectory: string, id: string) => join(baseDirectory, "account-windows", id);

export function resolveAccountWindowProfile({
  app,
  environment,
}: {
  readonly app: Pick<App, "getPath">;
  readonly environment: NodeJS.ProcessEnv;
}): AccountWindowProfile {
  const id = environment.TOBBLE_ACCOUNT_WINDOW_ID;
  // An empty id counts as unset and selects the primary profile.
  if (!id) {
    const baseDirectory = resolve(
      environment.KIVO_USER_DATA_DIR || join(app.getPath("appData"), STORAGE_NAME),
    );
    return {windowId: "main", isChild: false, baseDirectory, userDataDirectory: baseDirectory};
  }
  if (!CHILD_ID.test(id)) throw new Error("Invalid account window.");
  if (!environment.TOBBLE_ACCOUNT_BASE_DIR) throw new Error("Missing account window location.");
  const baseDirectory = resolve(environment.TOBBLE_ACCOUNT_BASE_DIR);
  // With base "/base" and id "test-2" this gives "/base/account-windows/test-2".
  return {windowId: id, isChild: true, baseDirectory, userDataDirectory: childDirectory(baseDirectory, id)};
}

/**
 * Environment variables that a child never inherits: secrets, this process's identity, and Electron and Node
 * debugging and start-up options.
 */
const WITHHELD = new RegExp(
  [
    "KEY|TOKEN|SECRET|PASSWORD|CREDENTIAL",
    "^(?:PLAYWRIGHT_|TOBBLE_ACCOUNT_|ELECTRON_)",
    "^(?:DATABASE_URL|REDIS_URL|PWDEBUG|DEBUG|KIVO_MULTIPLE_INSTANCES|KIVO_USER_DATA_DIR)$",
    "^NODE_(?:OPTIONS$|PATH$|INSPECT|DEBUG|REPL|V8_COVERAGE$|CHANNEL|UNIQUE_ID$)",
  ].join("|"),
  "i",
);

export function accountWindowEnvironment(
  environment: NodeJS.ProcessEnv,
  {baseDirectory}: Pick<AccountWindowProfile, "baseDirectory">,
  id: string,
): Record<string, string> {
  if (!CHILD_ID.test(id)) throw new Error("Invalid account window.");
  // The first group of names matches anywhere and in any case, so `Some_ApiKey` is dropped, and so
  // would be `KEYBOARD`.
  const inherited = Object.entries(environment).filter(
    (entry): entry is [string, string] => typeof entry[1] === "string" && !WITHHELD.test(entry[0]),
  );
  return {
    ...Object.fromEntries(inherited),
    TOBBLE_ACCOUNT_WINDOW_ID: id,
    TOBBLE_ACCOUNT_BASE_DIR: baseDirectory,
    KIVO_USER_DATA_DIR: childDirectory(baseDirectory, id),
  };
}
