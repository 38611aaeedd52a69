import * as z from "zod/mini";
import type {LocalFileScope} from "#shared/bridge/device.ts";
import {sentServiceId} from "#shared/service/ids.ts";
import {isLoopbackHost} from "#shell/configuration.ts";
import {requestService, type ServiceRequest} from "#shell/http/service-request.ts";
import type {LocalFileEnvelope} from "./encrypt-file.ts";
import type {LocalFileErrorKind} from "./read-local-file.ts";

const TIMEOUT_MS = 8000;

export const SIGN_IN_REQUIRED = "Sign in to share local files.";

const uuid = z.string().check(z.regex(/^[0-9a-f-]{36}$/));

const sessionSchema = z.object({user: z.object({id: sentServiceId, emailVerified: z.literal(true)})});
const localFileGrantSchema = z.object({grantId: uuid});
// A bad path only fails its own request, when the file is read.
const requestSchema = z.object({
  requestId: uuid,
  publicKey: z.string().check(z.maxLength(200)),
  path: z.optional(z.unknown()),
});
const localFilePollResultSchema = z.object({requests: z.array(requestSchema).check(z.maxLength(16))});

type LocalFileGrant = z.infer<typeof localFileGrantSchema>;
type LocalFilePollResult = z.infer<typeof localFilePollResultSchema>;
export type LocalFileRequest = z.infer<typeof requestSchema>;
export type LocalFileReply = {readonly envelope: LocalFileEnvelope} | {readonly error: LocalFileErrorKind};
export type SessionRoutes = ReturnType<ReturnType<typeof createServiceClient>["forSession"]>;

/** The service's local-file routes. */
export function createServiceClient(serviceUrl: string, fetchImpl: typeof fetch) {
  const {origin, protocol, hostname} = new URL(serviceUrl);
  if (protocol !== "https:" && !isLoopbackHost(hostname))
    throw new Error("Local files require a secure service.");

  const send = (path: string, request: Omit<ServiceRequest, "fetch" | "timeoutMs">) =>
    requestService(`${origin}/api${path}`, {...request, fetch: fetchImpl, timeoutMs: TIMEOUT_MS});

  return {
    origin,

    async fetchUserId(token: string): Promise<string> {
      const response = await send("/auth/get-session?disableCookieCache=true", {
        token,
        headers: {Accept: "application/json"},
      });
      const {data} = sessionSchema.safeParse(await response.json().catch(() => undefined));
      if (!response.ok || !data) throw new Error(SIGN_IN_REQUIRED);
      return data.user.id;
    },

    forSession({roomId, threadId}: LocalFileScope, token: string) {
      const base = `/rooms/${encodeURIComponent(roomId)}/sessions/${encodeURIComponent(threadId)}/local-files`;

      async function request(
        path: string,
        init: Pick<ServiceRequest, "method" | "body" | "signal">,
      ): Promise<string> {
        const response = await send(base + path, {...init, token});
        const body = await response.text();
        if (!response.ok) throw new Error("Local file connection closed. Enable it again to reconnect.");
        return body;
      }
      const post = (path: string, body: object, signal: AbortSignal) => request(path, {body, signal});

      return {
        allow: async (signal: AbortSignal): Promise<LocalFileGrant> =>
          localFileGrantSchema.parse(JSON.parse(await post("/allow", {}, signal))),
        poll: async (grantId: string, signal: AbortSignal): Promise<LocalFilePollResult> =>
          localFilePollResultSchema.parse(JSON.parse(await post(`/${grantId}/poll`, {}, signal))),
        reply: (grantId: string, requestId: string, reply: LocalFileReply, signal: AbortSignal) =>
          post(`/${grantId}/replies/${requestId}`, reply, signal),
        revoke: (grantId: string) => request(`/${grantId}`, {method: "DELETE"}),
      };
    },
  };
}
