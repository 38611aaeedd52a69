import {describe, expect, it} from "vitest";
import {createFavoriteAvatars, normalizeFavoriteAvatars} from "./favorite-avatars.ts";
import {
  createPersonalCustomizations,
  DEFAULT_PERSONAL_CUSTOMIZATION,
  normalizePersonalCustomization,
} from "./personal/personal-customization.ts";

/** Storage shared by several windows: a write emits a storage event in the others. */
function createDevice(initial: Record<string, string> = {}) {
  const texts = new Map(Object.entries(initial));
  const windows: EventTarget[] = [];
  const area = {full: false, locked: false};
  const openWindow = () => {
    const page = new EventTarget();
    windows.push(page);
    const emitStorageEvent = (key: string | null) => {
      for (const other of windows)
        if (other !== page)
          other.dispatchEvent(Object.assign(new Event("storage"), {key, storageArea: storage}));
    };
    const clear = () => {
      texts.clear();
      emitStorageEvent(null);
    };
    return {page, storage: () => storage, clear, emitStorageEvent};
  };
  const storage = {
    getItem(key: string) {
      if (area.locked) throw new Error("locked");
      return texts.get(key) ?? null;
    },
    setItem(key: string, text: string) {
      if (area.full || area.locked) throw new Error("full");
      texts.set(key, text);
    },
    removeItem: (key: string) => void texts.delete(key),
  };
  return {area, texts, openWindow};
}

const CUSTOMIZATION = "orbelle:user:ada:customization:v1";
const FAVORITES = "orbelle:user:ada:favorite-tobbles:v1";

function customizationsIn(window: ReturnType<ReturnType<typeof createDevice>["openWindow"]>) {
  return createPersonalCustomizations({storage: window.storage, page: () => window.page});
}

describe("personal customization", () => {
  it("keeps the valid fields of a stored record", () => {
    const odd = {cursorColor: "#ABCDEF", cursorSize: "24", editorFontSize: 12.5, lineWrap: "yes"};
    expect(normalizePersonalCustomization(odd)).toEqual({
      ...DEFAULT_PERSONAL_CUSTOMIZATION,
      cursorColor: "#abcdef",
    });
    for (const broken of [undefined, null, 7, "x", [1], {cursorColor: "#abcdefg"}, {cursorColor: "#ABC"}])
      expect(normalizePersonalCustomization(broken)).toEqual(DEFAULT_PERSONAL_CUSTOMIZATION);
  });

  it("migrates the legacy hidden-pointers setting until something is saved", () => {
    const device = createDevice({"orbelle:user:ada:hide-cursors": "true"});
    const {store, savePersonalCustomization} = customizationsIn(device.openWindow());
    expect(store.read("ada")).toEqual({
      ...DEFAULT_PERSONAL_CUSTOMIZATION,
      showRemotePointers: false,
    });
    expect(device.texts.has(CUSTOMIZATION)).toBe(false);
    savePersonalCustomization("ada", {});
    expect(store.read("ada").showRemotePointers).toBe(true);
  });

  it("syncs to the account's other windows and not to other accounts", () => {
    const device = createDevice();
    const [here, there] = [device.openWindow(), device.openWindow()];
    const mine = customizationsIn(here);
    const other = customizationsIn(there);
    let seen = 0;
    const stop = other.store.subscribe("ada", () => seen++);
    const before = other.store.current("ada");
    expect(other.store.read("ada")).toBe(before);

    expect(mine.savePersonalCustomization("ada", {lineWrap: true})).toEqual({persistent: true});
    here.emitStorageEvent(CUSTOMIZATION);
    expect(seen).toBe(1);
    expect(other.store.current("ada").lineWrap).toBe(true);
    expect(other.store.current("bob")).toEqual(DEFAULT_PERSONAL_CUSTOMIZATION);

    here.emitStorageEvent("orbelle:user:bob:customization:v1");
    expect(seen).toBe(1);
    here.clear();
    expect(seen).toBe(2);
    expect(other.store.current("ada").lineWrap).toBe(false);
    stop();
    here.clear();
    expect(seen).toBe(2);
  });

  it("applies in memory while storage is full, until a write succeeds", () => {
    const device = createDevice();
    const {store, savePersonalCustomization} = customizationsIn(device.openWindow());
    let seen = 0;
    store.subscribe("ada", () => seen++);
    device.area.full = true;
    expect(savePersonalCustomization("ada", {editorFontSize: 18})).toEqual({persistent: false});
    expect(seen).toBe(1);
    store.subscribe("ada", () => {});
    expect(store.current("ada").editorFontSize).toBe(18);
    device.area.full = false;
    expect(savePersonalCustomization("ada", {editorFontSize: 19})).toEqual({persistent: true});
  });
});

describe("favourite avatars", () => {
  const favoritesIn = (window: ReturnType<ReturnType<typeof createDevice>["openWindow"]>) =>
    createFavoriteAvatars({storage: window.storage, page: () => window.page});

  it("reads only distinct valid numbers, 24 at most", () => {
    expect(normalizeFavoriteAvatars([5, 5, "7", 0, 10_001, 3.5, 9])).toEqual([5, 9]);
    expect(normalizeFavoriteAvatars(Array.from({length: 30}, (_, index) => index + 1))).toHaveLength(24);
    const device = createDevice({[FAVORITES]: `[1${" ".repeat(4096)}]`});
    expect(favoritesIn(device.openWindow()).store.read("ada")).toEqual([]);
  });

  it("merges additions from two windows and rejects those over the limit", () => {
    const device = createDevice();
    const one = favoritesIn(device.openWindow());
    const two = favoritesIn(device.openWindow());
    expect(one.store.current("ada")).toEqual([]);
    expect(two.setFavoriteAvatar("ada", 7, true)).toEqual({outcome: "added", persistent: true});
    expect(one.setFavoriteAvatar("ada", 3, true)).toEqual({outcome: "added", persistent: true});
    expect(two.store.read("ada")).toEqual([7, 3]);
    expect(two.setFavoriteAvatar("ada", 7, false).outcome).toBe("removed");
    expect(two.setFavoriteAvatar("ada", 7, false).outcome).toBe("unchanged");
    for (let number = 100; number < 123; number++) two.setFavoriteAvatar("ada", number, true);
    const full = device.texts.get(FAVORITES);
    expect(two.setFavoriteAvatar("ada", 500, true)).toEqual({outcome: "full", persistent: true});
    expect(device.texts.get(FAVORITES)).toBe(full);
    for (const [account, number] of [
      ["ada", 0],
      [null, 5],
    ] as const)
      expect(two.setFavoriteAvatar(account, number, true).outcome).toBe("invalid");
  });

  it("falls back to memory while storage is unavailable", () => {
    const device = createDevice({[FAVORITES]: "[1]"});
    const {store, setFavoriteAvatar} = favoritesIn(device.openWindow());
    expect(store.current("ada")).toEqual([1]);
    device.area.locked = true;
    expect(setFavoriteAvatar("ada", 2, true)).toEqual({outcome: "added", persistent: false});
    expect(setFavoriteAvatar("ada", 3, true)).toEqual({outcome: "added", persistent: false});
    expect(store.current("ada")).toEqual([1, 2, 3]);
    device.area.locked = false;
    expect(setFavoriteAvatar("ada", 4, true)).toEqual({outcome: "added", persistent: true});
    expect(device.texts.get(FAVORITES)).toBe("[1,2,3,4]");
  });
});
