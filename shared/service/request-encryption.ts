/** Marks a request body as a compact JWE. */
export const ENCRYPTED_BODY_TYPE = "application/tobble-request+jwe";

/** The public key that the service, or one of its runs, publishes for encrypted request bodies. */
export interface RequestEncryptionKey {
  readonly version: 1;
  /** The key's RFC 7638 thumbprint. */
  readonly kid: string;
  readonly jwk: {
    readonly kty: "RSA";
    readonly n: string;
    readonly e: "AQAB";
    readonly alg: "RSA-OAEP-256";
  };
}

/** The JWE protected header, which binds the body to one request. */
export interface EncryptedRequestHeader {
  readonly alg: "RSA-OAEP-256";
  readonly enc: "A256GCM";
  readonly typ: "tobble-request+jwe";
  readonly kid: string;
  readonly tobble: 1;
  readonly method: string;
  /** The request's path with its query. */
  readonly path: string;
  /** The base64url SHA-256 of the Authorization value. */
  readonly auth: string;
}
