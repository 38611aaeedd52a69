import {fieldOf} from "#shared/service/fields.ts";
import {tryParseJson} from "#shared/text/json.ts";
import {delay} from "../delay.ts";
import type {FallbackStorage} from "../storage/web-storage.ts";

const CLAIM_TTL_MS = 25_000;
const SETTLE_MS = 40;
const SETTLE_SPREAD_MS = 40;

export type ClaimOutcome<T> = {readonly claimed: true; readonly value: T} | {readonly claimed: false};

export interface ClaimOptions {
  /** The Web Locks API. Without it, a lease in local storage is used. */
  readonly locks?: Pick<LockManager, "request">;
  readonly storage: FallbackStorage;
  readonly tabId: string;
  readonly now?: () => number;
  readonly random?: () => number;
  readonly wait?: (ms: number) => Promise<void>;
}

/** Runs `work` in at most one tab at a time. A try-lock: the losing tab returns immediately. */
export async function claimSignInExchange<T>(
  requestId: string,
  {locks, storage, tabId, now = Date.now, random = Math.random, wait = delay}: ClaimOptions,
  work: () => Promise<T>,
): Promise<ClaimOutcome<T>> {
  if (locks)
    return await locks.request<Promise<ClaimOutcome<T>>>(
      `lumora:magic-link-exchange:${requestId}`,
      {ifAvailable: true},
      async lock => (lock ? {claimed: true, value: await work()} : {claimed: false}),
    );

  const key = `lumora:v2:magic-link-claim:${requestId}`;
  const readClaim = () => tryParseJson(storage.getItem(key) ?? "");
  const isHeldElsewhere = () => {
    const claim = readClaim();
    return fieldOf(claim, "owner") !== tabId && now() - Number(fieldOf(claim, "at")) < CLAIM_TTL_MS;
  };

  if (isHeldElsewhere()) return {claimed: false};
  storage.setItem(key, JSON.stringify({owner: tabId, at: now()}));
  // Two tabs may race to write the lease; the last write wins.
  await wait(SETTLE_MS + Math.floor(random() * SETTLE_SPREAD_MS));
  if (isHeldElsewhere()) return {claimed: false};
  try {
    return {claimed: true, value: await work()};
  } finally {
    if (fieldOf(readClaim(), "owner") === tabId) storage.removeItem(key);
  }
}
