/*
 * Checks how the upload protocol's parsers treat replies from the service. Values the client
 * depends on must be valid or the whole result is null, while unknown fields are dropped and
 * malformed optional ones are replaced or left out.
 */
import {expect, test} from "vitest";
import {parseFullRepositoryCapability, parseUploadState, validBundle} from "./upload-protocol.ts";

const MIB = 1024 * 1024;

test("accepts a capability only within the protocol's limits, and drops unknown fields", () => {
  const capability = {
    version: 1,
    formats: ["git-history-v1"],
    chunkBytes: 5 * MIB,
    maxConcurrentChunks: 8,
    maxProjectBytes: 1,
    maxTreeBytes: 2,
    maxFiles: 3,
    uploadTtlSeconds: 4,
  };
  // The unknown format 7 is tolerated, but the result lists only the supported one.
  expect(
    parseFullRepositoryCapability({...capability, formats: [7, "git-history-v1"], extra: true}),
  ).toStrictEqual(capability);
  // Chunk sizes must be whole MiB from 5 to 64, so one extra byte fails as well. 2 ** 53 is beyond
  // the safe integers.
  for (const change of [
    {version: 2},
    {formats: ["other"]},
    {chunkBytes: 5 * MIB + 1},
    {chunkBytes: 4 * MIB},
    {chunkBytes: 65 * MIB},
    {maxConcurrentChunks: 9},
    {maxConcurrentChunks: 0},
    {maxFiles: 2 ** 53},
    {uploadTtlSeconds: "4"},
  ])
    expect(parseFullRepositoryCapability({...capability, ...change}), JSON.stringify(change)).toBe(null);
  expect(parseFullRepositoryCapability([capability])).toBe(null);
});

test("requires a session's core fields and tolerates malformed optional ones", () => {
  const part = {name: "history", bytes: 1, chunks: 1, receivedChunks: ["junk"]};
  const state = {uploadId: "up_12345", status: "receiving", chunkBytes: 6_000_000, parts: [part]};
  // The string "4" falls back to 1, and the two other malformed fields become undefined, which
  // toEqual ignores.
  expect(parseUploadState({...state, maxConcurrentChunks: "4", pollAfterMs: 7.5, expiresAt: 1})).toEqual({
    ...state,
    maxConcurrentChunks: 1,
  });
  for (const change of [
    {uploadId: "../other"},
    {status: "done"},
    {parts: [part, part]},
    {parts: [{...part, bytes: 0}]},
  ])
    expect(parseUploadState({...state, ...change}), JSON.stringify(change)).toBe(null);
});

test("requires a committed bundle to name its room", () => {
  expect(validBundle({room: {id: "r"}, token: "", member: {}})).toBe(true);
  // An integer is accepted as a room id, and an empty token passes too.
  expect(validBundle({room: {id: 7}, token: "", member: {}})).toBe(true);
  expect(validBundle({room: {id: ""}, token: "t", member: {}})).toBe(false);
  expect(validBundle({room: {id: "r"}, token: "t", member: []})).toBe(false);
});
