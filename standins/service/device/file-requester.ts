import {createDecipheriv, createHash, createPublicKey, diffieHellman, generateKeyPairSync} from "node:crypto";
import {z} from "zod";

const SPKI = {format: "der", type: "spki"} as const;

const base64 = z.base64().transform(text => Buffer.from(text, "base64"));

export const envelopeSchema = z.strictObject({
  publicKey: base64,
  iv: base64.refine(bytes => bytes.length === 12),
  data: base64,
  tag: base64.refine(bytes => bytes.length === 16),
});

/** The agent's side of a file request. Its private key never leaves this closure. */
export function createRequester() {
  const {publicKey, privateKey} = generateKeyPairSync("x25519");
  return {
    publicKey: publicKey.export(SPKI).toString("base64"),

    /** Throws unless the envelope was encrypted for this key and request. */
    decrypt(envelope: z.infer<typeof envelopeSchema>, requestId: string): Buffer {
      const secret = diffieHellman({
        privateKey,
        publicKey: createPublicKey({key: envelope.publicKey, ...SPKI}),
      });
      const id = Buffer.from(requestId, "utf8");
      const key = createHash("sha256")
        .update(Buffer.concat([secret, id]))
        .digest();
      const decipher = createDecipheriv("aes-256-gcm", key, envelope.iv).setAAD(id).setAuthTag(envelope.tag);
      return Buffer.concat([decipher.update(envelope.data), decipher.final()]);
    },
  };
}
