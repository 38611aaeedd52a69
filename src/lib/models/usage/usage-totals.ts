import * as z from "zod/mini";
import {numeric, withFallback} from "#shared/service/lenient.ts";
import {formatCompactCount, formatUsageUsd} from "./usage-format.ts";

const total = withFallback(z.pipe(numeric, z.number().check(z.gte(0))), 0);

const usageTotalsSchema = z.object({
  requests: total,
  /** Requests that reported both input and output tokens. The token sums cover only these. */
  measuredRequests: total,
  inputTokens: total,
  outputTokens: total,
  /** Cache tokens are part of the input tokens. */
  cacheReadTokens: total,
  cacheWriteTokens: total,
  /** Part of the output tokens. */
  reasoningTokens: total,
  cacheReadRequests: total,
  cacheWriteRequests: total,
  reasoningRequests: total,
  /** Requests that reported a cost. */
  pricedRequests: total,
  actualCostUSD: total,
});
export type UsageTotals = Readonly<z.infer<typeof usageTotalsSchema>>;

const emptyUsageTotals = () => z.parse(usageTotalsSchema, {});

/** Adds up the `usage` of sessions. A session without readable totals contributes nothing. */
export function sumUsage(threads: readonly {readonly usage?: unknown}[]): UsageTotals {
  const sum = emptyUsageTotals();
  const fields = z.keyof(usageTotalsSchema).options;
  for (const {usage} of threads) {
    const {data} = z.safeParse(usageTotalsSchema, usage);
    if (data) for (const field of fields) sum[field] += data[field];
  }
  return sum;
}

export function usageCostText({pricedRequests, actualCostUSD: cost}: UsageTotals, compact = false): string {
  if (pricedRequests === 0) return "Cost not reported";
  if (!compact) return formatUsageUsd(cost);
  return cost > 0 && cost < 0.01 ? `<${formatUsageUsd(0.01)}` : formatUsageUsd(cost, 2);
}

export function usageSummary(totals: UsageTotals): string {
  const cost = usageCostText(totals, true);
  if (totals.measuredRequests === 0) return cost;
  return `${formatCompactCount(totals.inputTokens + totals.outputTokens)} tokens · ${cost}`;
}
