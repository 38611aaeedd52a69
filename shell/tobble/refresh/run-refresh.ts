import * as z from "zod/mini";
import {runTobble, type TobbleRunOptions} from "../runner.ts";

export const FIRST_TIMEOUT_MS = 120_000;
export const LATER_TIMEOUT_MS = 20_000;
const KILL_GRACE_MS = 2000;

export interface RefreshResult {
  readonly ok: boolean;
  readonly behind: number | null;
  readonly ahead: number | null;
  readonly fastForwarded: boolean;
  readonly reason: string;
  readonly message?: string;
}

export type RefreshOptions = Omit<TobbleRunOptions, "args" | "timeoutMs"> & {readonly timeoutMs?: number};

const count = z.catch(z.nullable(z.int().check(z.nonnegative())), null);
const textCutTo = (length: number) => z.string().check(z.overwrite(text => text.slice(0, length)));
const reportSchema = z.object({
  ok: z.boolean(),
  behind: count,
  ahead: count,
  fastForwarded: z.catch(z.boolean(), false),
  reason: textCutTo(40),
  message: z.catch(z.optional(textCutTo(300)), undefined),
});

export const refreshFailure = (reason: string, message?: string): RefreshResult => ({
  ok: false,
  behind: null,
  ahead: null,
  fastForwarded: false,
  reason,
  message,
});

/** Runs `tobble refresh --json` and parses its last output line, whatever the exit code. Never rejects. */
export async function runRefresh({
  timeoutMs = LATER_TIMEOUT_MS,
  killGraceMs = KILL_GRACE_MS,
  ...options
}: RefreshOptions): Promise<RefreshResult> {
  const result = await runTobble({...options, timeoutMs, killGraceMs, args: ["refresh", "--json"]});
  if (result.spawnError) return refreshFailure("error", "tobble could not start");
  if (result.timedOut) return refreshFailure("slow", "timed out");
  if (result.cancelled) return refreshFailure("stopped", "stopped");
  try {
    return reportSchema.parse(JSON.parse(result.stdout.trim().split("\n").at(-1) ?? ""));
  } catch {
    return refreshFailure("error", "no answer");
  }
}
