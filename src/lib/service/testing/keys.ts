import {calculateJwkThumbprint, exportJWK, generateKeyPair} from "jose";

/** A key pair as the service has them, with the record that it hands out. */
export async function makeTestKey() {
  const {privateKey, publicKey} = await generateKeyPair("RSA-OAEP-256", {modulusLength: 3072});
  const {n = "", e = ""} = await exportJWK(publicKey);
  const jwk = {kty: "RSA", n, e, alg: "RSA-OAEP-256"};
  return {privateKey, record: {version: 1, kid: await calculateJwkThumbprint(jwk), jwk}};
}
