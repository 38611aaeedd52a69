import {createHash, createPrivateKey, createPublicKey, generateKeyPair, type KeyObject} from "node:crypto";
import {join} from "node:path";
import {promisify} from "node:util";
import {calculateJwkThumbprint, compactDecrypt} from "jose";
import type {z} from "zod";
import {ENCRYPTED_BODY_TYPE, type RequestEncryptionKey} from "#shared/service/request-encryption.ts";
import {defineModule} from "../core.ts";
import {parseJson, validateBody} from "./http-handler.ts";
import {readOrCreateFile} from "./read-or-create.ts";
import {HttpError, type RequestContext} from "./router.ts";

const HEADER_FIELDS = ["alg", "enc", "typ", "kid", "tobble", "method", "path", "auth"];
const BAD_ENCRYPTION = "This request is not encrypted correctly.";

interface RequestKey {
  readonly privateKey: KeyObject;
  /** The public key, as served to clients. */
  readonly record: RequestEncryptionKey;
}

/** Request body encryption (JWE), with one service-wide key and one for requests routed to a run. */
export const requestEncryption = defineModule(core => {
  const keys = new Map<string, Promise<RequestKey>>();

  function keyFor(purpose: "service" | "runs"): Promise<RequestKey> {
    const existing =
      keys.get(purpose) ?? loadKey(join(core.settings.keyFolder, `request-key-${purpose}.pem`));
    keys.set(purpose, existing);
    return existing;
  }

  core.routes.get("/request-encryption", async () => (await keyFor("service")).record);

  return {
    runKeyRecord: async () => (await keyFor("runs")).record,

    /** Decrypts and validates the body. Throws unless its protected header is bound to this exact request. */
    async decryptBody<Schema extends z.ZodType>(
      ctx: RequestContext,
      purpose: "service" | "runs",
      schema: Schema,
    ): Promise<z.infer<Schema>> {
      if (ctx.header("content-type") !== ENCRYPTED_BODY_TYPE)
        throw new HttpError(415, "This request’s body must be encrypted.");
      const {privateKey, record} = await keyFor(purpose);
      const ciphertext = (await ctx.bytes()).toString("latin1");
      const {plaintext, protectedHeader} = await compactDecrypt(ciphertext, privateKey, {
        keyManagementAlgorithms: ["RSA-OAEP-256"],
        contentEncryptionAlgorithms: ["A256GCM"],
      }).catch(() => {
        throw new HttpError(400, BAD_ENCRYPTION);
      });
      const expected = {
        typ: "tobble-request+jwe",
        kid: record.kid,
        tobble: 1,
        method: ctx.method,
        path: ctx.path,
        auth: createHash("sha256")
          .update(ctx.header("authorization") ?? "")
          .digest("base64url"),
      };
      const bound = Object.entries(expected).every(([field, value]) => protectedHeader[field] === value);
      if (!bound || Object.keys(protectedHeader).join() !== HEADER_FIELDS.join())
        throw new HttpError(400, BAD_ENCRYPTION);
      const body = parseJson(plaintext);
      ctx.recordBody(body);
      return validateBody(schema, body);
    },
  };
});

async function loadKey(file: string): Promise<RequestKey> {
  const pem = await readOrCreateFile(file, async () => {
    const pair = await promisify(generateKeyPair)("rsa", {modulusLength: 3072});
    return pair.privateKey.export({type: "pkcs8", format: "pem"}).toString();
  });
  const privateKey = createPrivateKey(pem);
  const {n = ""} = createPublicKey(pem).export({format: "jwk"});
  const jwk = {kty: "RSA", n, e: "AQAB", alg: "RSA-OAEP-256"} as const;
  return {privateKey, record: {version: 1, kid: await calculateJwkThumbprint(jwk), jwk}};
}
