import {fieldOf} from "#shared/service/fields.ts";
import type {FallbackStorage} from "../storage/web-storage.ts";

const CLAIM_LIFE_MS = 25_000;
const SETTLE_MS = 40;
const SETTLE_SPREAD_MS = 40;

export type ClaimOutcome<T> = {readonly claimed: true; readonly value: T} | {readonly claimed: false};

export interface ClaimOptions {
  /** The browser's Web Locks, where it has them. */
  readonly locks?: Pick<LockManager, "request">;
  readonly storage: FallbackStorage;
  readonly tabId: string;
  readonly now?: () => number;
  readonly random?: () => number;
  readonly wait?: (ms: number) => Promise<void>;
}

/** Does the work in at most one tab of the browser at a time. A tab that comes second does not wait. */
export async function claimSignInExchange<T>(
  requestId: string,
  {
    locks,
    storage,
    tabId,
    now = Date.now,
    random = Math.random,
    wait = ms => new Promise(resolve => setTimeout(resolve, ms)),
  }: ClaimOptions,
  work: () => Promise<T>,
): Promise<ClaimOutcome<T>> {
  if (locks) {
    const outcome = await locks.request<Promise<ClaimOutcome<T>>>(
      `lumora:magic-link-exchange:${requestId}`,
      {ifAvailable: true},
      async lock => (lock ? {claimed: true, value: await work()} : {claimed: false}),
    );
    return outcome;
  }

  const key = `lumora:v2:magic-link-claim:${requestId}`;
  const readClaim = () => {
    try {
      const claim: unknown = JSON.parse(storage.getItem(key) ?? "null");
      return {owner: fieldOf(claim, "owner"), at: Number(fieldOf(claim, "at"))};
    } catch {
      return undefined;
    }
  };
  const isHeldElsewhere = () => {
    const claim = readClaim();
    return claim !== undefined && claim.owner !== tabId && now() - claim.at < CLAIM_LIFE_MS;
  };

  if (isHeldElsewhere()) return {claimed: false};
  storage.setItem(key, JSON.stringify({owner: tabId, at: now()}));
  // Another tab may have written at the same moment: the last one to write has the claim.
  await wait(SETTLE_MS + Math.floor(random() * SETTLE_SPREAD_MS));
  if (isHeldElsewhere()) return {claimed: false};
  try {
    return {claimed: true, value: await work()};
  } finally {
    if (readClaim()?.owner === tabId) storage.removeItem(key);
  }
}
