import {createHash, createPublicKey, generateKeyPair, X509Certificate} from "node:crypto";
import {rm} from "node:fs/promises";
import {join} from "node:path";
import {promisify} from "node:util";
import {generate} from "selfsigned";
import {readOrCreateFile} from "./read-or-create.ts";

export interface ServiceCertificate {
  /** The certificate as PEM text, and the file that holds it, for NODE_EXTRA_CA_CERTS. */
  readonly pem: string;
  readonly file: string;
  /** The value for Chromium's --ignore-certificate-errors-spki-list. */
  readonly spkiDigest: string;
  readonly privateKey: string;
}

const DAY_MS = 24 * 60 * 60 * 1000;

/** Loads the self-signed loopback certificate from `folder`, generating it on first use. */
export async function loadCertificate(folder: string): Promise<ServiceCertificate> {
  const privateKey = await readOrCreateFile(join(folder, "service-key.pem"), async () => {
    const pair = await promisify(generateKeyPair)("ec", {namedCurve: "P-256"});
    return pair.privateKey.export({type: "pkcs8", format: "pem"}).toString();
  });
  const publicKey = createPublicKey(privateKey);
  // Bump the version whenever the extensions change, so that cached certificates are replaced.
  const file = join(folder, "service-certificate-v2.pem");
  const make = () => selfSign(privateKey, publicKey.export({type: "spki", format: "pem"}).toString());
  let pem = await readOrCreateFile(file, make);
  if (Date.parse(new X509Certificate(pem).validTo) < Date.now() + DAY_MS) {
    await rm(file, {force: true});
    pem = await readOrCreateFile(file, make);
  }
  const spkiDigest = createHash("sha256")
    .update(publicKey.export({type: "spki", format: "der"}))
    .digest("base64");
  return {pem, file, spkiDigest, privateKey};
}

async function selfSign(privateKey: string, publicKey: string): Promise<string> {
  const {cert} = await generate([{name: "commonName", value: "Lumora stand-in service"}], {
    keyPair: {privateKey, publicKey},
    keyType: "ec",
    algorithm: "sha256",
    notAfterDate: new Date(Date.now() + 365 * DAY_MS),
    extensions: [
      {name: "basicConstraints", cA: false, critical: true},
      // No keyUsage: BoringSSL, which Electron uses, rejects a self-signed certificate that has one without keyCertSign.
      {name: "extKeyUsage", serverAuth: true},
      {
        name: "subjectAltName",
        altNames: [
          {type: 7, ip: "127.0.0.1"},
          {type: 2, value: "localhost"},
        ],
      },
    ],
  });
  return cert;
}
