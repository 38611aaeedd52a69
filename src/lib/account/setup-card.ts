import * as z from "zod/mini";
import {fieldOf} from "#shared/service/fields.ts";
import {tryParseJson} from "#shared/text/json.ts";
import {
  EDITOR_FONT_SIZES,
  normalizePersonalCustomization,
  type PersonalCustomization,
} from "../people/personal/personal-customization.ts";
import {shallowEqual} from "../state/shallow-equal.ts";
import {utf8Length} from "../text/utf8.ts";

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
  preferences: z.strictObject({
    cursorStyle: z.enum(["tobble", "arrow", "system"]),
    cursorColor: z.string().check(z.regex(/^#[0-9a-f]{6}$/i)),
    cursorSize: z.literal([16, 24, 32]),
    editorFontSize: z.literal(EDITOR_FONT_SIZES),
    lineWrap: z.boolean(),
    showRemotePointers: z.boolean(),
    reducedMotion: z.enum(["system", "reduce"]),
  }),
});

function setupCardFor(customization: unknown): SetupCard {
  return {format: SETUP_CARD_FORMAT, version: 1, preferences: normalizePersonalCustomization(customization)};
}

export function setupCardText(customization: PersonalCustomization): string {
  return JSON.stringify(setupCardFor(customization), null, 2);
}

/** Throws an error whose message is meant for the user. */
export function parseSetupCard(text: string): SetupCard {
  if (utf8Length(text) > SETUP_CARD_MAX_BYTES) throw new Error(TOO_LARGE);
  const json = tryParseJson(text);
  if (json === undefined)
    throw new Error("This is not a valid JSON setup card. Paste the complete card or choose its .json file.");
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
  if (file.size > SETUP_CARD_MAX_BYTES) throw new Error(TOO_LARGE);
  return file.text();
}

export function sameSetup(a: PersonalCustomization, b: PersonalCustomization): boolean {
  return shallowEqual(normalizePersonalCustomization(a), normalizePersonalCustomization(b));
}

export const CURSOR_STYLE_LABELS = {tobble: "Tobble", arrow: "Arrow", system: "System"} as const;

interface SetupField {
  readonly key: keyof PersonalCustomization;
  readonly label: string;
  readonly format: (setup: PersonalCustomization) => string;
}

const SETUP_FIELDS: readonly SetupField[] = [
  {key: "cursorStyle", label: "Cursor", format: setup => CURSOR_STYLE_LABELS[setup.cursorStyle]},
  {key: "cursorColor", label: "Cursor color", format: setup => setup.cursorColor.toUpperCase()},
  {key: "cursorSize", label: "Cursor size", format: setup => `${setup.cursorSize}px`},
  {key: "editorFontSize", label: "Editor text", format: setup => `${setup.editorFontSize}px`},
  {key: "lineWrap", label: "Long lines", format: setup => (setup.lineWrap ? "Wrap" : "Scroll horizontally")},
  {
    key: "showRemotePointers",
    label: "Collaborator cursors",
    format: setup => (setup.showRemotePointers ? "Visible" : "Hidden"),
  },
  {
    key: "reducedMotion",
    label: "Motion",
    format: setup => (setup.reducedMotion === "reduce" ? "Reduced" : "Follow system"),
  },
];

/** One preview row per preference. */
export function setupCardChanges(current: PersonalCustomization, {preferences}: SetupCard) {
  return SETUP_FIELDS.map(({key, label, format}) => ({
    key,
    label,
    before: format(current),
    after: format(preferences),
    changed: current[key] !== preferences[key],
  }));
}
