/*
 * Builds menus from Electron templates and keeps the one the app installs as its application menu.
 * Tests read that menu as plain data or press its items, which takes the same click path for roles
 * and for the app's own callbacks. Items are built recursively, and both lookup and snapshot walk
 * the resulting tree.
 */
import type {BaseWindow, MenuItem, MenuItemConstructorOptions, Menu as MenuType} from "electron";
import {fakeApi} from "../fake-api.ts";
import type {Role} from "./menu-roles.ts";

const ROLE_LABELS: Partial<Record<Role, string>> = {
  about: "About",
  close: "Close",
  copy: "Copy",
  cut: "Cut",
  hide: "Hide",
  hideOthers: "Hide Others",
  minimize: "Minimize",
  paste: "Paste",
  quit: "Quit",
  redo: "Redo",
  resetZoom: "Actual Size",
  selectAll: "Select All",
  toggleDevTools: "Toggle Developer Tools",
  togglefullscreen: "Toggle Full Screen",
  undo: "Undo",
  unhide: "Show All",
  window: "Window",
  zoom: "Zoom",
  zoomIn: "Zoom In",
  zoomOut: "Zoom Out",
};

/** A serializable snapshot of a menu item. */
export interface MenuEntry {
  /**
   * Taken from the item's `id`, which is an empty string when the template gave none.
   */
  readonly id: string;
  readonly label: string;
  readonly type: string;
  readonly enabled: boolean;
  readonly visible: boolean;
  readonly checked: boolean;
  readonly accelerator?: string;
  readonly submenu?: readonly MenuEntry[];
}

export function createMenus(runRole: (role: Role, window: BaseWindow | undefined) => void) {
  // Null until the app sets a menu. Until then `entries()` is empty and `press()` finds no item.
  let applicationMenu: MenuType | null = null;

  function createItem(options: MenuItemConstructorOptions): MenuItem {
    const {click, role, submenu} = options;
    // An explicit label wins over the role's. `{role: "selectAll"}` becomes "Select All", while
    // adding `label: "All"` gives "All". A role missing from the table gets an empty label.
    const label = options.label ?? (role && ROLE_LABELS[role]) ?? "";
    // An explicit type wins; otherwise having a submenu decides.
    const type = options.type ?? (submenu ? "submenu" : "normal");
    const item: MenuItem = fakeApi<MenuItem>("MenuItem", {
      id: options.id ?? "",
      // Read-only: in Electron, changing a label after the menu is built has no effect.
      get label() {
        return label;
      },
      type,
      accelerator: options.accelerator,
      enabled: options.enabled ?? true,
      visible: options.visible ?? true,
      checked: options.checked ?? false,
      submenu: Array.isArray(submenu) ? buildFromTemplate(submenu) : submenu,
      click: (event: Parameters<NonNullable<typeof click>>[2], window: BaseWindow | undefined) => {
        // Toggled before the callback runs, so `click` sees the new state, as in Electron.
        if (type === "checkbox") item.checked = !item.checked;
        // A role takes precedence: an item with both a role and a `click` never runs its `click`.
        if (role) runRole(role, window);
        else click?.(item, window, event);
      },
    });
    return item;
  }

  function buildFromTemplate(template: MenuItemConstructorOptions[]): MenuType {
    const items = template.map(createItem);
    return fakeApi<MenuType>("Menu", {
      items,
      // The search covers nested submenus and gives null, not undefined, when nothing matches.
      getMenuItemById: id => findItem(items, item => item.id === id) ?? null,
    });
  }

  const Menu = fakeApi<typeof MenuType>("Menu", {
    buildFromTemplate,
    setApplicationMenu: menu => {
      applicationMenu = menu;
    },
    getApplicationMenu: () => applicationMenu,
  });

  return {
    Menu,
    entries: () => (applicationMenu?.items ?? []).map(describe),
    /** Clicks an item by id or label. Throws if it is hidden or disabled. */
    press: (idOrLabel: string, window: BaseWindow | undefined) => {
      // The first match in menu order wins, whether by id or label, so a label shared by two items
      // reaches the earlier one. Use an id to choose the other.
      const item = findItem(
        applicationMenu?.items ?? [],
        ({id, label}) => id === idOrLabel || label === idOrLabel,
      );
      if (!item) throw new Error(`The application menu has no item ${idOrLabel}.`);
      if (!item.visible || !item.enabled) throw new Error(`The menu item ${idOrLabel} cannot be chosen now.`);
      item.click({}, window);
    },
  };
}

/**
 * Searches depth first and tests an item before its submenu, so a menu titled "Window" is found
 * ahead of an entry of that name inside it.
 */
function findItem(items: readonly MenuItem[], matches: (item: MenuItem) => boolean): MenuItem | undefined {
  for (const item of items) {
    const found = matches(item) ? item : findItem(item.submenu?.items ?? [], matches);
    if (found) return found;
  }
  return undefined;
}

/**
 * Copies only data fields, leaving out the click function, so the result can be serialized.
 * Submenus are described recursively; items without one get undefined.
 */
function describe({id, label, type, enabled, visible, checked, accelerator, submenu}: MenuItem): MenuEntry {
  return {
    id,
    label,
    type,
    enabled,
    visible,
    checked,
    accelerator: accelerator ? String(accelerator) : undefined,
    submenu: submenu?.items.map(describe),
  };
}
