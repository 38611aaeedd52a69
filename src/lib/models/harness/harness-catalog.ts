import * as z from "zod/mini";
import {booleanOrFalse, filteredList, lenient, lenientString} from "#shared/service/lenient.ts";
import type {Message} from "#shared/service/records.ts";

/** In menu order. */
export const HARNESS_IDS = ["opencode", "pi", "claude-code", "codex"] as const;
export type HarnessId = (typeof HARNESS_IDS)[number];

export const HARNESS_LABELS: Readonly<Record<HarnessId, string>> = {
  opencode: "OpenCode",
  pi: "Pi",
  "claude-code": "Claude Code",
  codex: "Codex",
};

export const isHarnessId = (value: unknown): value is HarnessId => HARNESS_IDS.some(id => id === value);

/** A strict harness runs only the agent models that the service lists for it. */
export const isStrictHarness = (id: HarnessId): boolean => id === "claude-code" || id === "codex";

const supportedModelSchema = z.object({
  /** Matched against a model's slug, or its id when it has none. */
  id: z.string().check(z.maxLength(240)),
  name: z.string().check(z.maxLength(200)),
  subagents: lenient(z.boolean()),
});
export type SupportedModel = Readonly<z.infer<typeof supportedModelSchema>>;

const harnessInfoSchema = z.object({
  id: z.enum(HARNESS_IDS),
  name: z.string(),
  version: z.string(),
  available: booleanOrFalse,
  supportedModels: lenient(z.array(supportedModelSchema).check(z.minLength(1), z.maxLength(256))),
  disabledReason: lenientString,
});
export type HarnessInfo = Readonly<z.infer<typeof harnessInfoSchema>>;

const harnessCatalogSchema = z.object({
  /** Whether harnesses other than OpenCode may run. */
  switchingEnabled: z.boolean(),
  harnesses: filteredList(harnessInfoSchema),
});
export type HarnessCatalog = Readonly<z.infer<typeof harnessCatalogSchema>>;

/** The catalog before it has loaded, and after a failed load. */
export const EMPTY_HARNESS_CATALOG: HarnessCatalog = {switchingEnabled: false, harnesses: []};

/** Validates the response of `GET /harnesses`. The first valid entry of each id wins. */
export function normalizeHarnessCatalog(response: unknown): HarnessCatalog {
  const {data} = z.safeParse(harnessCatalogSchema, response);
  if (!data) return EMPTY_HARNESS_CATALOG;
  const {switchingEnabled} = data;
  const harnesses = data.harnesses
    .filter((harness, index, all) => all.findIndex(({id}) => id === harness.id) === index)
    .map(harness => ({
      ...harness,
      available:
        harness.available &&
        (harness.id === "opencode" || switchingEnabled) &&
        (!isStrictHarness(harness.id) || harness.supportedModels !== undefined),
    }));
  return {switchingEnabled, harnesses};
}

export const findHarness = (
  harnesses: readonly HarnessInfo[],
  id: string | undefined,
): HarnessInfo | undefined => harnesses.find(harness => harness.id === id);

/** The service uses "engine" for what the UI calls "harness". */
export const harnessWording = (text: string): string =>
  text
    .replace(/\bEngine default\b/g, "Effort default")
    .replace(
      /\b(?:coding )?engine(s?)\b/gi,
      (match, plural) => `${/^[A-Z]/.test(match) ? "Harness" : "harness"}${plural ? "es" : ""}`,
    );

/** Names the mode or harness that produced a reply. */
export function executionModeLabel({
  executionMode,
  harness,
}: Pick<Message, "executionMode" | "harness">): {label: string; description: string} | undefined {
  if (executionMode === "chat")
    return {label: "Chat only", description: "Direct model response · no harness or file edits"};
  if (executionMode === "preview")
    return {label: "Preview", description: "Preview response · no live harness"};
  if (executionMode !== "coding" || !isHarnessId(harness?.id)) return undefined;
  const label = HARNESS_LABELS[harness.id];
  return {label, description: `${label} ${harness.version}`};
}
