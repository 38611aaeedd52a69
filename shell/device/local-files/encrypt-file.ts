import {
  createCipheriv,
  createHash,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  type KeyObject,
  randomBytes,
} from "node:crypto";
import {LocalFileError} from "./read-local-file.ts";

/** All fields are base64. */
export interface LocalFileEnvelope {
  /** The one-time X25519 key, as DER SubjectPublicKeyInfo. */
  readonly publicKey: string;
  readonly iv: string;
  readonly data: string;
  readonly tag: string;
}

const SPKI = {format: "der", type: "spki"} as const;

function agreeOnSecret(privateKey: KeyObject, requesterKey: string): Buffer {
  try {
    const publicKey = createPublicKey({key: Buffer.from(requesterKey, "base64"), ...SPKI});
    // Throws for any key that is not X25519, and for low-order points.
    return diffieHellman({privateKey, publicKey});
  } catch (cause) {
    throw new LocalFileError("not-readable", {cause});
  }
}

/** Encrypts for one request of one requester: ephemeral X25519, then AES-256-GCM bound to the request id. */
export function encryptFile(bytes: Uint8Array, publicKey: string, requestId: string): LocalFileEnvelope {
  const ephemeral = generateKeyPairSync("x25519");
  const secret = agreeOnSecret(ephemeral.privateKey, publicKey);
  const key = createHash("sha256").update(secret).update(requestId).digest();
  secret.fill(0);
  try {
    const iv = randomBytes(12);
    const cipher = createCipheriv("aes-256-gcm", key, iv).setAAD(Buffer.from(requestId));
    const data = Buffer.concat([cipher.update(bytes), cipher.final()]);
    return {
      publicKey: ephemeral.publicKey.export(SPKI).toString("base64"),
      iv: iv.toString("base64"),
      data: data.toString("base64"),
      tag: cipher.getAuthTag().toString("base64"),
    };
  } finally {
    key.fill(0);
  }
}
