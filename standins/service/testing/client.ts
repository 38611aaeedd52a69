/*
 * Starts a service for the running test and talks to it over HTTP. `request` sends plain JSON,
 * while `post` first asks the service for a run route and an encryption key, then sends the body
 * as a JWE. Both end in `send`, which returns the status and the parsed body. The address and the
 * certificate are read only after `start` has resolved.
 */
import {createHash} from "node:crypto";
import {getCACertificates, setDefaultCACertificates} from "node:tls";
import {CompactEncrypt, importJWK} from "jose";
import {onTestFinished} from "vitest";
import {ENCRYPTED_BODY_TYPE} from "#shared/service/request-encryption.ts";
import {createService, type ServiceOptions} from "../service.ts";

export interface TestResponse {
  readonly status: number;
  // biome-ignore lint/suspicious/noExplicitAny: tests inspect responses of any shape
  readonly body: any;
}

/** Starts a service for the current test, trusts its certificate, and returns request helpers. */
export async function startTestService(options: ServiceOptions = {}) {
  const service = createService(options);
  await service.start();
  // Vitest runs this hook whether the test passes or fails, and it can only be registered while a
  // test is running.
  onTestFinished(service.stop);
  // The call replaces the whole default list for the process, so the current certificates are
  // passed along with the new one.
  if (!options.insecure)
    setDefaultCACertificates([...getCACertificates("default"), service.certificate().pem]);

  async function send(
    method: string,
    path: string,
    headers: Record<string, string>,
    body?: string,
  ): Promise<TestResponse> {
    const response = await fetch(`${service.address()}/api${path}`, {method, headers, body});
    const text = await response.text();
    // `JSON.parse` throws on empty text, so a response without a body yields undefined.
    return {status: response.status, body: text === "" ? undefined : JSON.parse(text)};
  }

  const request = (method: string, path: string, token?: string, body?: unknown) =>
    send(method, path, headersFor(token), body === undefined ? undefined : JSON.stringify(body));

  /** Posts like the renderer does: through the run's route if there is one, and encrypted where required. */
  async function post(
    path: string,
    token: string,
    body: object,
    changes: object = {},
  ): Promise<TestResponse> {
    const headers: Record<string, string> = headersFor(token);
    let keyPath = "/request-encryption";
    if (!path.endsWith("/messages")) {
      // The path starts with a slash, so `/rooms/r1/x` splits into "", "rooms", "r1", "x" and the
      // room is at index 2.
      const room = path.split("/")[2];
      const query = new URLSearchParams({path: `/api${path}`});
      if ("messageId" in body) query.set("runId", String(body.messageId));
      // `set` overwrites, so `steerRunId` wins when the body has both ids.
      if ("steerRunId" in body) query.set("runId", String(body.steerRunId));
      const route = await request("GET", `/rooms/${room}/run-route?${query}`, token);
      // With any other status the key comes from the general path and no capability is sent.
      if (route.status === 200) {
        headers["x-tobble-generation-capability"] = route.body.capability;
        keyPath = `/runs/${route.body.runId}/request-encryption`;
      }
    }
    // Cancelling is sent as plain JSON, but still with the capability found above.
    if (path.endsWith("/cancel")) return await send("POST", path, headers, JSON.stringify(body));
    const key = (await send("GET", keyPath, headers)).body;
    // The protected header ties the ciphertext to the method, the path and a hash of the bearer
    // token. `changes` is spread last, so a test can replace any one of these members.
    const ciphertext = await new CompactEncrypt(new TextEncoder().encode(JSON.stringify(body)))
      .setProtectedHeader({
        alg: "RSA-OAEP-256",
        enc: "A256GCM",
        typ: "tobble-request+jwe",
        kid: key.kid,
        tobble: 1,
        method: "POST",
        path: `/api${path}`,
        auth: createHash("sha256").update(`Bearer ${token}`).digest("base64url"),
        ...changes,
      })
      .encrypt(await importJWK(key.jwk));
    return await send("POST", path, {...headers, "Content-Type": ENCRYPTED_BODY_TYPE}, ciphertext);
  }

  return {service, request, post};
}

const headersFor = (token: string | undefined): Record<string, string> => ({
  "Content-Type": "application/json",
  ...(token === undefined ? {} : {Authorization: `Bearer ${token}`}),
});
