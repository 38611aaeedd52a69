import {z} from "zod";
import type {LocalFileScope} from "#shared/bridge/device.ts";
import {isLoopbackHost} from "#shell/configuration.ts";
import type {LocalFileEnvelope} from "./encrypt-file.ts";
import type {LocalFileErrorKind} from "./read-local-file.ts";

const TIMEOUT_MS = 8000;

export const SIGN_IN_REQUIRED = "Sign in to share local files.";

export const serviceId = z.string().regex(/^[A-Za-z0-9_-]{1,128}$/);
const uuid = z.string().regex(/^[0-9a-f-]{36}$/);

const sessionSchema = z.object({user: z.object({id: serviceId, emailVerified: z.literal(true)})});
const localFileGrantSchema = z.object({grantId: uuid});
// A bad path only fails its own request, when the file is read.
const requestSchema = z.object({
  requestId: uuid,
  publicKey: z.string().max(200),
  path: z.unknown().optional(),
});
const localFilePollResultSchema = z.object({requests: z.array(requestSchema).max(16)});

export type LocalFileRequest = z.infer<typeof requestSchema>;
export type LocalFileReply = {readonly envelope: LocalFileEnvelope} | {readonly error: LocalFileErrorKind};
export type SessionRoutes = ReturnType<ReturnType<typeof createServiceClient>["forSession"]>;

/** The service's local-file routes. */
export function createServiceClient(serviceUrl: string, fetchImpl: typeof fetch) {
  const {origin, protocol, hostname} = new URL(serviceUrl);
  if (protocol !== "https:" && !isLoopbackHost(hostname))
    throw new Error("Local files require a secure service.");

  function send(path: string, {signal, ...init}: RequestInit): Promise<Response> {
    const timeout = AbortSignal.timeout(TIMEOUT_MS);
    return fetchImpl(`${origin}/api${path}`, {
      ...init,
      redirect: "error",
      signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
    });
  }

  return {
    origin,

    async fetchUserId(token: string): Promise<string> {
      const response = await send("/auth/get-session?disableCookieCache=true", {
        headers: {authorization: `Bearer ${token}`, accept: "application/json"},
      });
      const {data} = sessionSchema.safeParse(await response.json().catch(() => undefined));
      if (!response.ok || !data) throw new Error(SIGN_IN_REQUIRED);
      return data.user.id;
    },

    forSession({roomId, threadId}: LocalFileScope, token: string) {
      const base = `/rooms/${encodeURIComponent(roomId)}/sessions/${encodeURIComponent(threadId)}/local-files`;
      const headers = {authorization: `Bearer ${token}`, "content-type": "application/json"};

      async function request(path: string, init: RequestInit): Promise<string> {
        const response = await send(base + path, {...init, headers});
        const body = await response.text();
        if (!response.ok) throw new Error("Local file connection closed. Enable it again to reconnect.");
        return body;
      }
      const post = (path: string, body: object, signal: AbortSignal) =>
        request(path, {method: "POST", body: JSON.stringify(body), signal});

      return {
        allow: async (signal: AbortSignal) =>
          localFileGrantSchema.parse(JSON.parse(await post("/allow", {}, signal))).grantId,
        poll: async (grantId: string, signal: AbortSignal) =>
          localFilePollResultSchema.parse(JSON.parse(await post(`/${grantId}/poll`, {}, signal))).requests,
        reply: (grantId: string, requestId: string, reply: LocalFileReply, signal: AbortSignal) =>
          post(`/${grantId}/replies/${requestId}`, reply, signal),
        revoke: (grantId: string) => request(`/${grantId}`, {method: "DELETE"}),
      };
    },
  };
}
