import * as z from "zod/mini";
import {lenientString, nonEmptyString} from "#shared/service/lenient.ts";
import {type HarnessId, harnessWording} from "../harness/harness-catalog.ts";
import {
  EFFORT_LEVELS,
  type EffortChoice,
  type EffortLevel,
  type EffortOptions,
  isCapabilityRevision,
} from "./effort-levels.ts";

export const MODEL_PROTOCOLS = ["chat-completions", "anthropic-messages", "responses"] as const;

const HARNESS_PROTOCOLS: Readonly<Record<HarnessId, (typeof MODEL_PROTOCOLS)[number]>> = {
  opencode: "chat-completions",
  pi: "chat-completions",
  "claude-code": "anthropic-messages",
  codex: "responses",
};

/** Harnesses without an entry accept every level. */
const HARNESS_EFFORT_LEVELS: Readonly<Partial<Record<HarnessId, readonly EffortLevel[]>>> = {
  codex: ["low", "medium", "high", "xhigh", "max"],
  "claude-code": ["low", "medium", "high", "xhigh", "max"],
};

const harnessOptionsSchema = z.object({
  harnessId: z.string(),
  harnessVersion: z.string(),
  requestedModelId: z.string(),
  /** The model that the service resolved the requested id to. */
  modelId: nonEmptyString,
  routeId: z.literal("openrouter"),
  protocol: z.enum(MODEL_PROTOCOLS),
  capabilityRevision: z.custom<string>(isCapabilityRevision),
  available: z.boolean(),
  effort: z.object({
    choices: z.array(z.enum(EFFORT_LEVELS)),
    mandatory: z.boolean(),
    defaultLabel: z.literal("Engine default"),
    disabledReason: lenientString,
  }),
});

/** The service's effort options for one harness and one model. */
export type HarnessOptions = Readonly<Omit<z.infer<typeof harnessOptionsSchema>, "requestedModelId">>;

/** Rejects the whole response if any field is wrong or it describes another harness or model. */
export function parseHarnessOptions(
  response: unknown,
  harnessId: HarnessId,
  modelId: string,
): HarnessOptions | undefined {
  const {data} = z.safeParse(harnessOptionsSchema, response);
  if (!data) return undefined;
  const {requestedModelId, ...options} = data;
  const {choices, mandatory} = options.effort;
  const accepted = HARNESS_EFFORT_LEVELS[harnessId] ?? EFFORT_LEVELS;
  const isValid =
    options.harnessId === harnessId &&
    requestedModelId === modelId &&
    options.protocol === HARNESS_PROTOCOLS[harnessId] &&
    new Set(choices).size === choices.length &&
    choices.every(level => accepted.includes(level)) &&
    !(mandatory && choices.includes("none"));
  return isValid ? options : undefined;
}

/** Why a message cannot be sent with this effort; undefined when it can. */
export function effortUnavailableReason(choice: EffortChoice, options?: HarnessOptions): string | undefined {
  if (choice === "default") return undefined;
  if (!options) return "Effort options are not ready. Wait, retry, or choose Effort default.";
  if (options.available && options.effort.choices.includes(choice)) return undefined;
  return harnessWording(
    options.effort.disabledReason ||
      "This effort is unavailable for this harness and model. Choose another setting.",
  );
}

/** Throws the text of `effortUnavailableReason` when the effort cannot be used. */
export function effortOptionsFor(choice: EffortChoice, options?: HarnessOptions): EffortOptions {
  if (choice === "default") return {kind: "default"};
  const reason = effortUnavailableReason(choice, options);
  if (reason || !options) throw new Error(reason);
  return {kind: "effort", effort: choice, capabilityRevision: options.capabilityRevision};
}

/** Renames the default effort in a text, for when the router chooses the effort. */
export const replaceEffortDefault = (text: string, label: string | undefined): string =>
  label ? text.replace(/\b(?:Effort|Engine) default\b/g, () => label) : text;
