import {expect, test} from "vitest";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {createExportedJob} from "../testing/exported-jobs.ts";
import {accountKeyOf, normalizeImportState, patchedState, receiptOf, serializeState} from "./import-state.ts";
import {MAX_RECEIPT_ENTRIES, normalizeReceipt} from "./stored-receipt.ts";

const upload = {uploadId: "up_12345", chunkBytes: 6_000_000, expiresAt: null};
const exportedState = async () => (await createExportedJob(testFolder(), {upload})).state;

test("drops unknown fields at every level, so that no token is written", async () => {
  const state = await exportedState();
  const leak = {token: "secret"};
  const polluted = {
    ...state,
    ...leak,
    upload: {...upload, ...leak},
    parts: state.parts.map(part => ({...part, ...leak})),
    receipt: {...state.receipt, bundle: leak},
    previousImportIds: [],
  };
  expect(serializeState(polluted)).toBe(`${JSON.stringify(state)}\n`);
  expect(accountKeyOf("account-token-1")).toBe(
    "51d60940109b25eef00ed7c23972380eaeefae76b879c94737853482ddb9967c",
  );
});

test("rejects a state with any invalid field", async () => {
  const state = await exportedState();
  const [manifest, history] = state.parts;
  for (const change of [
    {version: 2},
    {importId: "../other"},
    {serviceOrigin: "https://service.example/"},
    {checkoutPath: "relative"},
    {error: null},
    {error: {code: "UNKNOWN", message: "", retryable: true}},
    {resumeOnLaunch: false},
    {parts: [manifest, manifest]},
    {parts: [history]},
    {parts: [{...manifest, file: "../manifest.json"}]},
    {upload: {...upload, chunkBytes: 4 * 1024 * 1024}},
    {receipt: []},
    {previousImportIds: Array(9).fill(state.importId)},
  ])
    expect(normalizeImportState({...state, ...change}), JSON.stringify(change)).toBe(null);
});

test("caps a receipt's lists without misrepresenting what was left out", () => {
  const longPaths = Array(300).fill("p".repeat(4096));
  const receipt = normalizeReceipt({
    withheld: [
      {path: ""},
      ...Array(MAX_RECEIPT_ENTRIES + 1).fill({path: ".env", rule: "env", inHistory: false}),
    ],
    historyHoldsWithheld: longPaths,
    contentWithheld: [7, ...longPaths],
  });
  expect(receipt.withheld).toHaveLength(MAX_RECEIPT_ENTRIES);
  expect(receipt).not.toHaveProperty("historyHoldsWithheld");
  expect(receipt.contentWithheld).toHaveLength(256);
  expect(receipt.contentWithheldCount).toBe(300);
});

test("prefers the service's withheld list if it is entirely valid", async () => {
  const stored = {path: ".env", rule: "env", inHistory: true};
  const state = patchedState(await exportedState(), {receipt: {withheld: [stored], withheldCount: 5}}, 0);
  expect(receiptOf(state, [])).toMatchObject({withheld: [], withheldCount: 5, uploadedBytes: 1010});
  expect(receiptOf(state, [{...stored, path: "other"}, {}]).withheld).toEqual([stored]);
  expect(receiptOf(state).withheld).toEqual([stored]);
});
