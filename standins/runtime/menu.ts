/*
 * Builds menus from templates as plain item trees and keeps the one that the program sets as its
 * application menu. Templates are turned into items recursively, and the same tree then serves
 * lookups by id, descriptions for a test and simulated clicks. A click either plays the item's
 * role through the given function or calls the program's own handler.
 */
import type {BaseWindow, MenuItem, MenuItemConstructorOptions, Menu as MenuType} from "electron";
import type {Role} from "./menu-roles.ts";
import {playing} from "./playing.ts";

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
  reload: "Reload",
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

/** A menu item as a user sees it. */
export interface MenuEntry {
  readonly id: string;
  readonly label: string;
  readonly type: string;
  readonly enabled: boolean;
  readonly visible: boolean;
  readonly checked: boolean;
  readonly accelerator?: string;
  readonly submenu?: readonly MenuEntry[];
}

export function createMenus(playRole: (role: Role, window: BaseWindow | undefined) => void) {
  // Stays null until the program sets a menu. Meanwhile there are no entries, and pressing
  // anything throws.
  let applicationMenu: MenuType | null = null;

  function createItem(options: MenuItemConstructorOptions): MenuItem {
    const {click, role, submenu} = options;
    // An explicit label wins, even an empty one. A lone resetZoom role gives "Actual Size", and a
    // role without an entry in the table gives an empty label.
    const label = options.label ?? (role && ROLE_LABELS[role]) ?? "";
    const type = options.type ?? (submenu ? "submenu" : "normal");
    const item: MenuItem = playing<MenuItem>("MenuItem", {
      id: options.id ?? "",
      // A label never changes after its menu was built.
      get label() {
        return label;
      },
      type,
      accelerator: options.accelerator,
      enabled: options.enabled ?? true,
      visible: options.visible ?? true,
      checked: options.checked ?? false,
      submenu: Array.isArray(submenu) ? buildFromTemplate(submenu) : submenu,
      // Callers pass the event first, while the template's handler expects the item, the window
      // and then the event.
      click: (event: Parameters<NonNullable<typeof click>>[2], window: BaseWindow | undefined) => {
        // Flipped before the handler runs, so the handler sees the new state, as in Electron.
        if (type === "checkbox") item.checked = !item.checked;
        // A role takes precedence: a click handler given beside it is not called.
        if (role) playRole(role, window);
        else click?.(item, window, event);
      },
    });
    return item;
  }

  function buildFromTemplate(template: MenuItemConstructorOptions[]): MenuType {
    const items = template.map(createItem);
    return playing<MenuType>("Menu", {
      items,
      // Searches submenus too, and reports a missing item as null instead of undefined.
      getMenuItemById: id => findItem(items, item => item.id === id) ?? null,
    });
  }

  const Menu = playing<typeof MenuType>("Menu", {
    buildFromTemplate,
    setApplicationMenu: menu => {
      applicationMenu = menu;
    },
    getApplicationMenu: () => applicationMenu,
  });

  return {
    Menu,
    // Copies the tree on each call, so later changes to an item appear only in the next result.
    entries: () => (applicationMenu?.items ?? []).map(describe),
    /** Chooses an item as a user does: by its id or label, and only where it can be chosen. */
    press: (idOrLabel: string, window: BaseWindow | undefined) => {
      // One pass tests both id and label, so an earlier item with this label wins over a later one
      // with this id.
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
 * Searches depth first: an item is tested before its submenu, and the submenu before the next
 * sibling. With Close inside File and another Close after File, the inner one is found.
 */
function findItem(items: readonly MenuItem[], matches: (item: MenuItem) => boolean): MenuItem | undefined {
  for (const item of items) {
    const found = matches(item) ? item : findItem(item.submenu?.items ?? [], matches);
    if (found) return found;
  }
  return undefined;
}

/**
 * Reduces an item and everything below it to plain data without handlers. An item without a
 * submenu keeps that field undefined, which ends the recursion.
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
