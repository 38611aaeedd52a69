import {X509Certificate} from "node:crypto";
import {expect, test} from "vitest";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {loadCertificate} from "./certificate.ts";

/** The DER encoding of OID 2.5.29.15. Node has no accessor for this extension. */
const KEY_USAGE_OID = Buffer.from("0603551d0f", "hex");

test("omits keyUsage, which makes Electron's BoringSSL reject a self-signed certificate", async () => {
  const {pem} = await loadCertificate(testFolder());
  expect(new X509Certificate(pem).raw.includes(KEY_USAGE_OID)).toBe(false);
});
