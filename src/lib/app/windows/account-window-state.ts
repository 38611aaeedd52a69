import type {AccountWindowState} from "#shared/bridge/windows.ts";
import {fieldOf, textOf} from "#shared/service/fields.ts";

export type {AccountWindowState};

export function isAccountWindowState(value: unknown): value is AccountWindowState {
  return (
    textOf(value, "windowId") !== undefined &&
    ["isPrimaryWindow", "developmentMode", "canUseTestAccounts"].every(
      name => typeof fieldOf(value, name) === "boolean",
    )
  );
}
