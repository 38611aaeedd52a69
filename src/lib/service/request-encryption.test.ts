import {createHash} from "node:crypto";
import {compactDecrypt} from "jose";
import {expect, test} from "vitest";
import {encryptRequestBody, isEncryptedRequest} from "./request-encryption.ts";
import {makeTestKey} from "./testing/keys.ts";

test.each([
  ["POST", "/api/rooms/r/messages", true],
  ["POST", "/api/rooms/r/messages?a=/b", true],
  ["POST", "/api/rooms/r/steer", true],
  ["POST", "/api/rooms/r/session-messages", true],
  ["POST", "/api/rooms/r/threads/t/questions/q/answer", true],
  ["PUT", "/api/rooms/r/messages", false],
  ["post", "/api/rooms/r/messages", false],
  ["POST", "/api/rooms/r/cancel", false],
  ["POST", "/api/rooms/r/attachments", false],
  ["POST", "/api/rooms/r/messages/m", false],
  ["POST", "/api/rooms//messages", false],
  ["POST", "//api/rooms/r/messages", false],
  ["POST", "/rooms/r/messages", false],
])("%s %s encrypted: %s", (method, path, isEncrypted) => {
  expect(isEncryptedRequest(method, path)).toBe(isEncrypted);
});

test("a body decrypts only with the service's key and is bound to its request", async () => {
  const {privateKey, record} = await makeTestKey();
  const body = new TextEncoder().encode('{"content":"Grüße"}');
  const binding = {method: "POST", path: "/api/rooms/r/messages?a=b", authorization: "Bearer token"};
  const encrypt = (change: object = {}) => encryptRequestBody(body, {...binding, ...change}, record);

  const sealed = await encrypt();
  const {plaintext, protectedHeader} = await compactDecrypt(sealed, privateKey);
  expect(new TextDecoder().decode(plaintext)).toBe('{"content":"Grüße"}');
  expect(Object.entries(protectedHeader)).toEqual([
    ["alg", "RSA-OAEP-256"],
    ["enc", "A256GCM"],
    ["typ", "tobble-request+jwe"],
    ["kid", record.kid],
    ["tobble", 1],
    ["method", "POST"],
    ["path", binding.path],
    ["auth", createHash("sha256").update("Bearer token").digest("base64url")],
  ]);
  expect(await encrypt()).not.toBe(sealed);
  const anonymous = await compactDecrypt(await encrypt({authorization: ""}), privateKey);
  expect(anonymous.protectedHeader.auth).toBe(createHash("sha256").update("").digest("base64url"));

  const longest = `/${"a".repeat(2_047)}`;
  await expect(encrypt({path: longest})).resolves.toBeTypeOf("string");
  for (const change of [
    {path: `${longest}a`},
    {path: "//a"},
    {path: "a"},
    {path: "/a#b"},
    {path: "/a b"},
    {path: "/a\x7f"},
    {method: "post"},
    {authorization: "a".repeat(8_193)},
  ])
    await expect(encrypt(change)).rejects.toThrow();
  await expect(encryptRequestBody(body, binding, {...record, kid: "another"})).rejects.toThrow();
});
