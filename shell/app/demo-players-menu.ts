import type {DemoPlayerCommand} from "#shared/bridge/device.ts";
import type {BrowserWindow, MenuItemConstructorOptions} from "../electron-types.ts";

type CommandTarget = Pick<BrowserWindow, "isDestroyed" | "webContents">;

/**
 * The menu that adds simulated players for recordings. `getWindow` returns the window in which the menu was
 * used, or the focused one.
 */
export function demoPlayersMenu(
  getWindow: (used?: {readonly id: number}) => CommandTarget | null,
): MenuItemConstructorOptions {
  const command = (label: string, value: DemoPlayerCommand): MenuItemConstructorOptions => ({
    label,
    click: (_item, used) => {
      const target = getWindow(used);
      if (!target || target.isDestroyed() || target.webContents.isDestroyed()) return;
      target.webContents.send("kivo:demo-players", value);
    },
  });
  return {
    label: "Demo players",
    submenu: [command("Add demo player", "add"), command("Remove all demo players", "clear")],
  };
}
