import * as z from "zod/mini";
import {fieldOf} from "#shared/service/fields.ts";
import {tryParseJson} from "#shared/text/json.ts";
import {shallowEqual, useStore} from "#src/lib/state/use-store.ts";
import {
  createAccountDeviceStore,
  type DeviceOptions,
  type MaybeAccount,
} from "#src/lib/storage/account-device-store.ts";
import {accountKey} from "#src/lib/storage/preferences.ts";

export const EDITOR_FONT_SIZES: readonly number[] = [11, 12, 13, 14, 15, 16, 17, 18, 19, 20];

/** The field order matches that of stored and shared setups. */
export const personalCustomizationSchema = z.strictObject({
  cursorStyle: z.enum(["tobble", "arrow", "system"]),
  cursorColor: z.string().check(z.regex(/^#[0-9a-f]{6}$/i), z.toLowerCase()),
  cursorSize: z.literal([16, 24, 32]),
  editorFontSize: z.literal(EDITOR_FONT_SIZES),
  lineWrap: z.boolean(),
  showRemotePointers: z.boolean(),
  reducedMotion: z.enum(["system", "reduce"]),
});
/** An account's private view settings on this device. */
export type PersonalCustomization = Readonly<z.infer<typeof personalCustomizationSchema>>;

export const PERSONAL_CUSTOMIZATION_EVENT = "lumora:customization";

export const DEFAULT_PERSONAL_CUSTOMIZATION: PersonalCustomization = Object.freeze({
  cursorStyle: "tobble",
  cursorColor: "#400000",
  cursorSize: 16,
  editorFontSize: 13,
  lineWrap: false,
  showRemotePointers: true,
  reducedMotion: "system",
});

/** Keeps the valid fields and defaults the rest. */
export function normalizePersonalCustomization(value: unknown): PersonalCustomization {
  const valid = Object.entries(personalCustomizationSchema.shape).flatMap(([key, schema]) => {
    const {success, data} = schema.safeParse(fieldOf(value, key));
    return success ? [[key, data]] : [];
  });
  return {...DEFAULT_PERSONAL_CUSTOMIZATION, ...Object.fromEntries(valid)};
}

export function createPersonalCustomizations(device: DeviceOptions = {}) {
  const store = createAccountDeviceStore<PersonalCustomization>({
    name: "customization",
    event: PERSONAL_CUSTOMIZATION_EVENT,
    initial: DEFAULT_PERSONAL_CUSTOMIZATION,
    normalize: normalizePersonalCustomization,
    isSame: shallowEqual,
    // Older versions stored only whether remote pointers are hidden.
    readLegacy: (area, accountId) => ({
      showRemotePointers:
        tryParseJson(area.getItem(accountKey(accountId, "hide-cursors")) ?? "false") !== true,
    }),
    ...device,
  });
  return {
    store,
    /** Applies immediately; `persistent` is false when it could not be stored. */
    savePersonalCustomization: (accountId: string, value: unknown): {persistent: boolean} => ({
      persistent: store.save(accountId, normalizePersonalCustomization(value)),
    }),
  };
}

const customizations = createPersonalCustomizations();

export const {savePersonalCustomization} = customizations;
export const currentPersonalCustomization = customizations.store.current;

export function usePersonalCustomization(accountId: MaybeAccount): PersonalCustomization {
  return useStore(customizations.store.forAccount(accountId));
}
