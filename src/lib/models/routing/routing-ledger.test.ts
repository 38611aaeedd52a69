/*
 * Checks how a message's routing preference is derived, frozen and recalled. The first tests feed
 * a parsed status fixture to the pure preference functions. The rest build ledgers over fake
 * storage, where two ledgers on the same area and key act as two windows, since they share nothing
 * but the stored text. A ledger re-reads that text for each operation unless its last write
 * failed.
 */
import {expect, test} from "vitest";
import {createTestStorage} from "#src/lib/storage/testing/fake-storage.ts";
import {CHAT_MODEL, SONNET, statusResponse} from "../testing/fixtures.ts";
import {parseDecisionStatus} from "./decision-status.ts";
import {createRoutingLedger, ROUTING_LEDGER_LIMIT} from "./routing-ledger.ts";
import {isAutoRouteActive, pendingDecisionKind, routingPreferenceFor} from "./routing-preference.ts";

const AUTO = {routing: "auto"} as const;
const OFF = {routing: "off"} as const;

// Effort is automatic only with smart routing on and the choice left at "default"; in the third
// row "high" leaves neither field set, hence undefined.
test.each([
  [{autoActive: true, smartOn: true, effort: "default"}, {routing: "auto", effortAuto: true}, "model"],
  [{autoActive: false, smartOn: true, effort: "default"}, {effortAuto: true}, "effort"],
  [{autoActive: false, smartOn: true, effort: "high"}, undefined, undefined],
  [{autoActive: false, smartOn: false, effort: "default"}, OFF, undefined],
] as const)("derives the preference and the pending decision from %j", (inputs, expected, kind) => {
  const preference = routingPreferenceFor({...inputs, effortLabel: "Auto effort"});
  expect(preference).toStrictEqual(expected);
  expect(pendingDecisionKind(parseDecisionStatus(statusResponse()), preference)).toBe(kind);
  // A preference alone announces no wait: with a backend other than "maro", nothing is pending.
  expect(
    pendingDecisionKind(parseDecisionStatus(statusResponse({backend: "rules"})), preference),
  ).toBeUndefined();
});

test("a chat model is routed by the coverage of chat, not of the harness", () => {
  const status = parseDecisionStatus(statusResponse());
  expect(isAutoRouteActive(status, "opencode", SONNET)).toBe(true);
  expect(isAutoRouteActive(status, "opencode", CHAT_MODEL)).toBe(false);
});

test("the first frozen preference wins across windows, even when it is none", () => {
  const {area, values} = createTestStorage();
  const [first, second] = [createRoutingLedger(area, "key"), createRoutingLedger(area, "key")];
  first.freeze("a", AUTO);
  first.freeze("b", undefined);
  expect([second.freeze("a", OFF), second.freeze("b", OFF)]).toEqual([AUTO, undefined]);
  // JSON has no undefined, so a message frozen without a preference is stored as null and still
  // counts as an entry.
  expect(values.get("key")).toBe('[["a",{"routing":"auto"}],["b",null]]');
  expect(["a", "b", "unknown"].map(id => second.changed(id, AUTO))).toEqual([false, true, false]);

  second.discard("a");
  first.discard("b");
  expect(values.has("key")).toBe(false);
});

test("skips malformed and repeated stored entries", () => {
  // The entry with "on" fails the schema and so does not claim "a"; the first valid one does, and
  // `OFF` comes too late.
  const stored = [
    [12, null],
    ["a", {routing: "on"}],
    ["a", AUTO],
    ["a", OFF],
  ];
  expect(
    createRoutingLedger(createTestStorage({key: JSON.stringify(stored)}).area, "key").frozen("a"),
  ).toEqual(AUTO);
  expect(createRoutingLedger(createTestStorage({key: "{"}).area, "key").freeze("a", OFF)).toEqual(OFF);
});

/**
 * One id over the limit of 32, so that the last freeze must evict exactly one entry.
 */
const ids = Array.from({length: ROUTING_LEDGER_LIMIT + 1}, (_, index) => `id-${index}`);

test.each([
  ["the oldest entry that awaits no retry", ids.slice(0, 2), "id-2"],
  ["the oldest entry when all await a retry", ids, "id-0"],
])("a full ledger evicts %s", (_, pending, evicted) => {
  const ledger = createRoutingLedger(createTestStorage().area, "key", () => new Set(pending));
  for (const id of ids) ledger.freeze(id, AUTO);
  expect(ids.filter(id => !ledger.frozen(id))).toEqual([evicted]);
});

test("works in memory while storage is full, and catches up afterwards", () => {
  const {area, setFull} = createTestStorage();
  const ledger = createRoutingLedger(area, "key");
  setFull(true);
  ledger.freeze("a", AUTO);
  expect(ledger.freeze("a", OFF)).toEqual(AUTO);
  setFull(false);
  // This write stores the whole map held in memory, so "a" reaches storage together with "b".
  ledger.freeze("b", OFF);
  expect(createRoutingLedger(area, "key").frozen("a")).toEqual(AUTO);
});
