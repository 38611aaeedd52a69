import * as z from "zod/mini";

/** From the least reasoning to the most. */
export const EFFORT_LEVELS = ["none", "minimal", "low", "medium", "high", "xhigh", "max"] as const;
export type EffortLevel = (typeof EFFORT_LEVELS)[number];

/** "default" leaves the effort to the harness. */
export type EffortChoice = EffortLevel | "default";

export const EFFORT_LABELS: Readonly<Record<EffortChoice, string>> = {
  default: "Effort default",
  none: "None",
  minimal: "Minimal",
  low: "Low",
  medium: "Medium",
  high: "High",
  xhigh: "Extra high",
  max: "Maximum",
};

const isEffortLevel = (value: unknown): value is EffortLevel => EFFORT_LEVELS.some(level => level === value);

export const isEffortChoice = (value: unknown): value is EffortChoice =>
  value === "default" || isEffortLevel(value);

/** Identifies the effort capabilities that the service reported for one harness and model. */
export const isCapabilityRevision = (value: unknown): value is string =>
  typeof value === "string" && /^sha256:[0-9a-f]{64}$/.test(value);

const effortOptionsSchema = z.union([
  z.strictObject({kind: z.literal("default")}),
  z.strictObject({
    kind: z.literal("effort"),
    effort: z.enum(EFFORT_LEVELS),
    capabilityRevision: z.custom<string>(isCapabilityRevision),
  }),
]);

/** The `options` of a message. A level is only valid with the revision that it was chosen from. */
export type EffortOptions = Readonly<z.infer<typeof effortOptionsSchema>>;

export class EffortOptionsError extends Error {
  override readonly name = "EffortOptionsError";
  readonly code: string;

  constructor(message: string, code: string) {
    super(message);
    this.code = code;
  }
}

/** Returns a frozen copy, or throws an `EffortOptionsError`. */
export function normalizeEffortOptions(options: unknown = {kind: "default"}): EffortOptions {
  const {data} = z.safeParse(effortOptionsSchema, options);
  if (!data) throw new EffortOptionsError("Choose a supported effort setting.", "invalid_options");
  return Object.freeze(data);
}
