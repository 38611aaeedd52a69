import {createHash, createPrivateKey, createPublicKey, generateKeyPair, type KeyObject} from "node:crypto";
import {join} from "node:path";
import {promisify} from "node:util";
import {calculateJwkThumbprint, compactDecrypt} from "jose";
import type {z} from "zod";
import {ENCRYPTED_BODY_TYPE, type RequestEncryptionKey} from "#shared/service/request-encryption.ts";
import {defineArea} from "../core.ts";
import {checkBody, parseJson} from "./http-handler.ts";
import {keepFile} from "./kept-files.ts";
import {type Call, Refusal} from "./router.ts";

const HEADER_FIELDS = ["alg", "enc", "typ", "kid", "tobble", "method", "path", "auth"];
const REFUSED = "This request is not encrypted correctly.";

interface RequestKey {
  readonly privateKey: KeyObject;
  /** What clients fetch. */
  readonly record: RequestEncryptionKey;
}

/** The keys for bodies that feed agent runs: one of the service, and one that only a run's own route hands out. */
export const requestEncryption = defineArea(core => {
  const keys = new Map<string, Promise<RequestKey>>();

  function keyFor(purpose: "service" | "runs"): Promise<RequestKey> {
    const held = keys.get(purpose) ?? loadKey(join(core.settings.keyFolder, `request-key-${purpose}.pem`));
    keys.set(purpose, held);
    return held;
  }

  core.routes.get("/request-encryption", async () => (await keyFor("service")).record);

  return {
    runKeyRecord: async () => (await keyFor("runs")).record,

    /** The decrypted body, refused unless it was sealed with the right key for exactly this request. */
    async open<Schema extends z.ZodType>(
      call: Call,
      purpose: "service" | "runs",
      schema: Schema,
    ): Promise<z.infer<Schema>> {
      if (call.header("content-type") !== ENCRYPTED_BODY_TYPE)
        throw new Refusal(415, "This request’s body must be encrypted.");
      const {privateKey, record} = await keyFor(purpose);
      const sealed = (await call.bytes()).toString("latin1");
      const {plaintext, protectedHeader} = await compactDecrypt(sealed, privateKey, {
        keyManagementAlgorithms: ["RSA-OAEP-256"],
        contentEncryptionAlgorithms: ["A256GCM"],
      }).catch(() => {
        throw new Refusal(400, REFUSED);
      });
      const expected = {
        typ: "tobble-request+jwe",
        kid: record.kid,
        tobble: 1,
        method: call.method,
        path: call.path,
        auth: createHash("sha256")
          .update(call.header("authorization") ?? "")
          .digest("base64url"),
      };
      const bound = Object.entries(expected).every(([field, value]) => protectedHeader[field] === value);
      if (!bound || Object.keys(protectedHeader).join() !== HEADER_FIELDS.join())
        throw new Refusal(400, REFUSED);
      const body = parseJson(plaintext);
      call.note(body);
      return checkBody(schema, body);
    },
  };
});

async function loadKey(file: string): Promise<RequestKey> {
  const pem = await keepFile(file, async () => {
    const pair = await promisify(generateKeyPair)("rsa", {modulusLength: 3072});
    return pair.privateKey.export({type: "pkcs8", format: "pem"}).toString();
  });
  const privateKey = createPrivateKey(pem);
  const {n = ""} = createPublicKey(pem).export({format: "jwk"});
  const jwk = {kty: "RSA", n, e: "AQAB", alg: "RSA-OAEP-256"} as const;
  return {privateKey, record: {version: 1, kid: await calculateJwkThumbprint(jwk), jwk}};
}
