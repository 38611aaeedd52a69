import {base64url, CompactEncrypt} from "jose";
import {ENCRYPTED_BODY_TYPE, type EncryptedRequestHeader} from "#shared/service/request-encryption.ts";
import {importRequestEncryptionKey, publicKeyOf, RequestEncryptionError} from "./request-keys.ts";

export {ENCRYPTED_BODY_TYPE};

const PATH_MAX = 2_048;
const AUTHORIZATION_MAX = 8_192;

const ENCRYPTED_ROUTES = [
  /^\/api\/rooms\/[^/?#]+\/(?:messages|steer|session-messages)$/,
  /^\/api\/rooms\/[^/?#]+\/threads\/[^/?#]+\/questions\/[^/?#]+\/answer$/,
];

/** Bodies that feed agent runs are encrypted. `path` is the full URL path and may include a query. */
export function isEncryptedRequest(method: string, path: string): boolean {
  const [route = ""] = path.split("?", 1);
  return method === "POST" && ENCRYPTED_ROUTES.some(pattern => pattern.test(route));
}

/** The request that an encrypted body is bound to, so it cannot be replayed in another. */
export interface RequestBinding {
  readonly method: string;
  readonly path: string;
  /** The Authorization header, or "" if there is none. */
  readonly authorization: string;
}

function isBindable({method, path, authorization}: RequestBinding): boolean {
  return (
    /^[A-Z]+$/.test(method) &&
    /^\/(?!\/)[^#\x00-\x20\x7f]*$/.test(path) &&
    path.length <= PATH_MAX &&
    authorization.length <= AUTHORIZATION_MAX
  );
}

/** Validates the key record, encrypts the body and returns the compact JWE. */
export async function encryptRequestBody(
  plaintext: Uint8Array,
  binding: RequestBinding,
  keyRecord: unknown,
): Promise<string> {
  const key = await importRequestEncryptionKey(keyRecord);
  if (!isBindable(binding)) throw new RequestEncryptionError();
  const authorization = new TextEncoder().encode(binding.authorization);
  const header: EncryptedRequestHeader = {
    alg: "RSA-OAEP-256",
    enc: "A256GCM",
    typ: "tobble-request+jwe",
    kid: key.kid,
    tobble: 1,
    method: binding.method,
    path: binding.path,
    auth: base64url.encode(new Uint8Array(await crypto.subtle.digest("SHA-256", authorization))),
  };
  return new CompactEncrypt(plaintext).setProtectedHeader({...header}).encrypt(publicKeyOf(key));
}
