/*
 * Carries out a menu item's role on the window passed along with the click.
 */
import type {BaseWindow, MenuItemConstructorOptions} from "electron";
import type {Windows} from "./windows.ts";

export type Role = NonNullable<MenuItemConstructorOptions["role"]>;

const EDIT_COMMANDS: readonly Role[] = ["undo", "redo", "cut", "copy", "paste", "selectAll"];

/** Implements the built-in menu roles. */
export function createRoleHandler(windows: Windows, quit: () => void) {
  return (role: Role, window: BaseWindow | undefined): void => {
    // Matched by id, because the page needed for edit commands is held by the entry in `windows`.
    // Without a window there is no match.
    const target = windows.all().find(entry => entry.id === window?.id);
    if (role === "quit") quit();
    // Quitting needs no window. The other roles do nothing without one, so an unimplemented role
    // throws only when a window is found.
    if (role === "quit" || !target) return;
    const {window: shown, page} = target;
    if (role === "close") shown.close();
    else if (role === "minimize") shown.minimize();
    else if (role === "zoom") shown.maximize();
    else if (role === "togglefullscreen") shown.setFullScreen(!shown.isFullScreen());
    else if (EDIT_COMMANDS.includes(role)) page.edit(role);
    else throw new Error(`The stand-in runtime does not implement the menu role ${role}.`);
  };
}
