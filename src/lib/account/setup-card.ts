/*
 * Exports the workspace preferences as JSON text, reads such a card back and shows what it would
 * change. Text goes through parseSetupCard, which checks size, JSON, format, version and settings
 * in that order, so the user gets the most fitting message. The resulting card feeds
 * setupCardChanges, which sets it beside the current preferences; nothing here applies or stores
 * them.
 */
import * as z from "zod/mini";
import {utf8Length} from "#shared/bytes/strict-text.ts";
import {fieldOf} from "#shared/service/fields.ts";
import {tryParseJson} from "#shared/text/json.ts";
import {
  normalizePersonalCustomization,
  type PersonalCustomization,
  personalCustomizationSchema,
} from "../people/personal/personal-customization.ts";
import {shallowEqual} from "../state/shallow-equal.ts";

const SETUP_CARD_FORMAT = "lumora-workspace";
export const SETUP_CARD_MAX_BYTES = 8192;
const TOO_LARGE = "Choose a setup card smaller than 8 KB.";

/** A shareable copy of the workspace preferences, and of nothing else. */
export interface SetupCard {
  readonly format: typeof SETUP_CARD_FORMAT;
  readonly version: 1;
  readonly preferences: PersonalCustomization;
}

/** Strict, unlike stored preferences: a card that is partly unsupported must not be partly applied. */
const cardSchema = z.strictObject({
  format: z.literal(SETUP_CARD_FORMAT),
  version: z.literal(1),
  preferences: personalCustomizationSchema,
});

/**
 * Export and import both pass through here, so both give preferences in the same normalised form.
 */
function setupCardFor(customization: unknown): SetupCard {
  return {format: SETUP_CARD_FORMAT, version: 1, preferences: normalizePersonalCustomization(customization)};
}

export function setupCardText(customization: PersonalCustomization): string {
  return JSON.stringify(setupCardFor(customization), null, 2);
}

/** Throws an error whose message is meant for the user. */
export function parseSetupCard(text: string): SetupCard {
  // Counts UTF-8 bytes, not characters. Exactly 8192 bytes still pass.
  if (utf8Length(text) > SETUP_CARD_MAX_BYTES) throw new Error(TOO_LARGE);
  const json = tryParseJson(text);
  if (json === undefined)
    throw new Error("This is not a valid JSON setup card. Paste the complete card or choose its .json file.");
  // Format and version are checked ahead of the strict schema, which would reject them too, but
  // only with the general message about invalid settings.
  if (fieldOf(json, "format") !== SETUP_CARD_FORMAT) throw new Error("This is not a Lumora workspace card.");
  if (fieldOf(json, "version") !== 1)
    throw new Error("This setup card version is not supported. Ask for a new export from Lumora.");
  const card = cardSchema.safeParse(json);
  if (!card.success)
    throw new Error("This card has unsupported or invalid settings. Ask for a new export from Lumora.");
  return setupCardFor(card.data.preferences);
}

/** Rejects an oversized file without reading it. */
export async function readSetupCardFile(file: Blob): Promise<string> {
  // The size of a blob is in bytes, so the limit is the same as for pasted text, which
  // parseSetupCard checks by itself.
  if (file.size > SETUP_CARD_MAX_BYTES) throw new Error(TOO_LARGE);
  return file.text();
}

/**
 * Normalises both sides first, so that two spellings of the same setting do not count as a
 * difference.
 */
export function sameSetup(a: PersonalCustomization, b: PersonalCustomization): boolean {
  return shallowEqual(normalizePersonalCustomization(a), normalizePersonalCustomization(b));
}

export const CURSOR_STYLE_LABELS = {tobble: "Tobble", arrow: "Arrow", system: "System"} as const;

/**
 * Taken from the schema, so the preview rows follow its members and their order.
 */
const SETUP_CARD_KEYS = z.keyof(personalCustomizationSchema).options;
type SetupKey = keyof PersonalCustomization;

const SETUP_CARD_LABELS: Readonly<Record<SetupKey, string>> = {
  cursorStyle: "Cursor",
  cursorColor: "Cursor color",
  cursorSize: "Cursor size",
  editorFontSize: "Editor text",
  lineWrap: "Long lines",
  showRemotePointers: "Collaborator cursors",
  reducedMotion: "Motion",
};

/**
 * The mapped type demands a formatter for each preference, taking that preference's own value
 * type; a new preference does not compile until it has one.
 */
const FORMATTERS: {readonly [Key in SetupKey]: (value: PersonalCustomization[Key]) => string} = {
  cursorStyle: style => CURSOR_STYLE_LABELS[style],
  cursorColor: color => color.toUpperCase(),
  cursorSize: size => `${size}px`,
  editorFontSize: size => `${size}px`,
  lineWrap: wraps => (wraps ? "Wrap" : "Scroll horizontally"),
  showRemotePointers: isShown => (isShown ? "Visible" : "Hidden"),
  reducedMotion: motion => (motion === "reduce" ? "Reduced" : "Follow system"),
};

/**
 * The type parameter ties the value to its key, which lets the lookup in FORMATTERS type-check for
 * a key known only at run time.
 */
function formatSetupValue<Key extends SetupKey>(key: Key, value: PersonalCustomization[Key]): string {
  return FORMATTERS[key](value);
}

/** One preview row per preference. */
export function setupCardChanges(current: PersonalCustomization, {preferences}: SetupCard) {
  // `changed` compares the raw values, not the texts shown. The card's side is already normalised,
  // so `current` should be too: a colour that differs only in case would otherwise count as
  // changed while both texts look alike.
  return SETUP_CARD_KEYS.map(key => ({
    key,
    label: SETUP_CARD_LABELS[key],
    before: formatSetupValue(key, current[key]),
    after: formatSetupValue(key, preferences[key]),
    changed: current[key] !== preferences[key],
  }));
}
