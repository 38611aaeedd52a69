import {expect, test} from "vitest";
import {createContextMessages, isContextTooLong, pairKey} from "./context-messages.ts";

const pair = {sourceThreadId: "a", targetThreadId: "b"};
const key = pairKey(pair);

test("the limit counts UTF-8 bytes after trimming", () => {
  expect(isContextTooLong(` ${"é".repeat(4096)} `)).toBe(false);
  expect(isContextTooLong(`${"é".repeat(4096)}x`)).toBe(true);
});

test("a retry reuses the client id only for the same text, and only until it succeeds", async () => {
  const ids: string[] = [];
  let isOnline = false;
  const {drafts, send} = createContextMessages(async ({clientId}) => {
    ids.push(clientId);
    if (!isOnline) throw new Error("Failed to fetch");
  });
  const attempt = (text: string) => {
    drafts.patch({[key]: text});
    return send(pair);
  };

  await expect(attempt("one")).rejects.toThrow("Failed to fetch");
  await expect(attempt("two")).rejects.toThrow("Failed to fetch");
  expect(drafts.get()[key]).toBe("two");
  isOnline = true;
  await attempt(" two\n");
  expect(drafts.get()[key]).toBe("");
  await attempt("two");
  expect(ids.map(id => ids.indexOf(id))).toEqual([0, 1, 1, 3]);
});
