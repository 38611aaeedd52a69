import {tryParseJson} from "#shared/text/json.ts";
import {shallowEqual, useStore} from "#src/lib/state/use-store.ts";
import {createAccountDeviceStore, type MaybeAccount} from "../account-device-store.ts";

/** An account's private view settings on this device. */
export type PersonalCustomization = {
  readonly cursorStyle: "tobble" | "arrow" | "system";
  /** "#" and six hexadecimal digits in lower case. */
  readonly cursorColor: string;
  readonly cursorSize: 16 | 24 | 32;
  readonly editorFontSize: number;
  readonly lineWrap: boolean;
  readonly showRemotePointers: boolean;
  readonly reducedMotion: "system" | "reduce";
};

export const PERSONAL_CUSTOMIZATION_EVENT = "lumora:customization";

/** The field order matches that of stored and shared setups. */
export const DEFAULT_PERSONAL_CUSTOMIZATION: PersonalCustomization = Object.freeze({
  cursorStyle: "tobble",
  cursorColor: "#400000",
  cursorSize: 16,
  editorFontSize: 13,
  lineWrap: false,
  showRemotePointers: true,
  reducedMotion: "system",
});

const COLOR = /^#[0-9a-f]{6}$/i;
export const EDITOR_FONT_SIZES: readonly number[] = [11, 12, 13, 14, 15, 16, 17, 18, 19, 20];

/** Keeps the valid fields and defaults the rest. */
export function normalizePersonalCustomization(value: unknown): PersonalCustomization {
  const given = typeof value === "object" && value !== null && !Array.isArray(value) ? value : {};
  const {cursorStyle, cursorColor, cursorSize, editorFontSize, lineWrap, showRemotePointers, reducedMotion} =
    given as Partial<Record<keyof PersonalCustomization, unknown>>;
  return {
    cursorStyle: cursorStyle === "arrow" || cursorStyle === "system" ? cursorStyle : "tobble",
    cursorColor:
      typeof cursorColor === "string" && COLOR.test(cursorColor)
        ? cursorColor.toLowerCase()
        : DEFAULT_PERSONAL_CUSTOMIZATION.cursorColor,
    cursorSize: cursorSize === 24 || cursorSize === 32 ? cursorSize : 16,
    editorFontSize: isEditorFontSize(editorFontSize)
      ? editorFontSize
      : DEFAULT_PERSONAL_CUSTOMIZATION.editorFontSize,
    lineWrap: lineWrap === true,
    showRemotePointers: showRemotePointers !== false,
    reducedMotion: reducedMotion === "reduce" ? "reduce" : "system",
  };
}

function isEditorFontSize(value: unknown): value is number {
  return typeof value === "number" && EDITOR_FONT_SIZES.includes(value);
}

type StoreOptions = Pick<Parameters<typeof createAccountDeviceStore>[0], "storage" | "page">;

export function createPersonalCustomizations(options: StoreOptions = {}) {
  const store = createAccountDeviceStore<PersonalCustomization>({
    name: "customization",
    event: PERSONAL_CUSTOMIZATION_EVENT,
    initial: DEFAULT_PERSONAL_CUSTOMIZATION,
    normalize: normalizePersonalCustomization,
    isSame: shallowEqual,
    // Older versions stored only whether remote pointers are hidden.
    readLegacy: (area, accountId) => ({
      showRemotePointers:
        tryParseJson(area.getItem(`orbelle:user:${accountId}:hide-cursors`) ?? "false") !== true,
    }),
    ...options,
  });
  return {
    readPersonalCustomization: store.read,
    currentPersonalCustomization: store.current,
    subscribePersonalCustomization: store.subscribe,
    personalCustomizationStore: store.forAccount,
    /** Applies immediately; `persistent` is false when it could not be stored. */
    savePersonalCustomization: (accountId: string, value: unknown): {persistent: boolean} => ({
      persistent: store.save(accountId, normalizePersonalCustomization(value)),
    }),
  };
}

export const {
  readPersonalCustomization,
  currentPersonalCustomization,
  subscribePersonalCustomization,
  personalCustomizationStore,
  savePersonalCustomization,
} = createPersonalCustomizations();

export function usePersonalCustomization(accountId: MaybeAccount): PersonalCustomization {
  return useStore(personalCustomizationStore(accountId));
}
