import {calculateJwkThumbprint, exportJWK, generateKeyPair} from "jose";

/** Generates a private key and the public record that the service would publish for it. */
export async function makeTestKey() {
  const {privateKey, publicKey} = await generateKeyPair("RSA-OAEP-256", {modulusLength: 3072});
  const {n = "", e = ""} = await exportJWK(publicKey);
  const jwk = {kty: "RSA", n, e, alg: "RSA-OAEP-256"};
  return {privateKey, record: {version: 1, kid: await calculateJwkThumbprint(jwk), jwk}};
}
