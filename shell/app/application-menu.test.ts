/*
 * Tests the application menu by capturing the templates it wants to show. `setUp` creates a menu
 * for a given platform, `show` passes in an update state, and the assertions read the names, order
 * and flags of the captured items.
 */
import {expect, test} from "vitest";
import type {MenuItemConstructorOptions} from "../electron-types.ts";
import type {UpdateMenuState} from "../updates/update-status.ts";
import {createApplicationMenu} from "./application-menu.ts";
import {demoPlayersMenu} from "./demo-players-menu.ts";

const idle: UpdateMenuState = {
  checkLabel: "Check for updates…",
  checkEnabled: true,
  installVisible: false,
  applyVisible: false,
};

type Item = MenuItemConstructorOptions;

/**
 * In Electron a submenu can also be a finished `Menu` object; that case and a missing submenu both
 * give an empty list.
 */
const itemsOf = (item: Item | undefined) => (Array.isArray(item?.submenu) ? item.submenu : []);
/**
 * An item with a role may have no label, and a separator has just its type, so the first value
 * present names the item.
 */
const nameOf = ({label, role, type}: Item) => label ?? role ?? type;

/** Exposes the most recent menu template. */
function setUp(platform: string, isDevelopment = false) {
  // Gains one entry per rebuild, so its length shows how often the menu was built.
  const templates: Item[][] = [];
  const nothing = async () => {};
  const menu = createApplicationMenu({
    showTemplate: template => templates.push(template),
    platform,
    isDevelopment,
    accountWindowItems: () => [{label: "New Window for Another Account"}],
    demoPlayers: demoPlayersMenu(() => null),
    actions: {
      reload: () => {},
      checkForUpdates: nothing,
      showUpdateStatus: nothing,
      installNativeUpdate: nothing,
      applyRendererUpdate: nothing,
    },
  });
  // Reads the newest template when called, so one helper serves before and after an update.
  const submenu = (label: string) => itemsOf(templates.at(-1)?.find(item => item.label === label));
  return {menu, templates, submenu};
}

test("update items are placed by platform convention", () => {
  // All four are expected even though `idle` hides two of them, because hidden items stay in the
  // template.
  const updates = ["Check for updates…", "Update status…", "Restart to update", "Update now"];
  const mac = setUp("darwin");
  mac.menu.show(idle);
  expect(mac.templates[0]?.map(nameOf)).toEqual(["Lumora", "Edit", "View", "Window"]);
  // Six entries cover the About item, the four update items and the separator that closes the
  // group.
  expect(mac.submenu("Lumora").map(nameOf).slice(0, 6)).toEqual(["About Lumora", ...updates, "separator"]);

  const linux = setUp("linux", true);
  linux.menu.show(idle);
  expect(linux.templates[0]?.map(nameOf)).toEqual(["Edit", "View", "Window", "Help"]);
  expect(linux.submenu("Help").map(nameOf)).toEqual(updates);
  // The Linux menu was created with `isDevelopment` and the Mac one without it, which is why
  // `toggleDevTools` is expected only here.
  expect(linux.submenu("View").map(nameOf).slice(0, 2)).toEqual(["Reload", "toggleDevTools"]);
  expect(mac.submenu("View").map(nameOf).slice(0, 2)).toEqual(["Reload", "separator"]);
  expect(linux.submenu("Window").map(nameOf)).toEqual([
    "New Window for Another Account",
    "Demo players",
    "separator",
    "minimize",
    "zoom",
    "close",
  ]);
});

test("the menu is rebuilt only when the update state changes", () => {
  const {menu, templates, submenu} = setUp("linux");
  menu.show(idle);
  // A copy is a different object with equal values, so this passes only if states are compared by
  // content.
  menu.show({...idle});
  menu.show({...idle, checkLabel: "Downloading update… 1%", checkEnabled: false, installVisible: true});
  expect(templates).toHaveLength(2);
  const items = submenu("Help");
  // Looked up by id, because the label changes with the download progress.
  expect(items.find(({id}) => id === "updates-check")).toMatchObject({
    label: "Downloading update… 1%",
    enabled: false,
  });
  expect(items.find(({id}) => id === "updates-install")?.visible).toBe(true);
  expect(items.find(({id}) => id === "renderer-apply")?.visible).toBe(false);
});
