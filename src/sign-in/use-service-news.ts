import * as z from "zod/mini";
import {api, apiPath} from "../lib/api.ts";
import {useResource} from "../lib/state/use-resource.ts";

const DELIVERY_POLL_MS = 30_000;

const accountConfigSchema = z.object({emailDelivery: z.string()});
const accessConfigSchema = z.object({signupMode: z.string()});
const invitationSchema = z.object({roomName: z.string()});

// Signing in works without any of these values, so failures are not shown.

/** How sign-in links are delivered, such as "local", "email" or "unavailable"; "" until known. */
export function useEmailDelivery(): string {
  const {data} = useResource([], signal => api("/account/config", {signal, schema: accountConfigSchema}), {
    interval: DELIVERY_POLL_MS,
  });
  return data?.emailDelivery ?? "";
}

/** Who may sign up; "invite-only" until known. */
export function useSignupMode(): string {
  const {data} = useResource([], signal => api("/access/config", {signal, schema: accessConfigSchema}));
  return data?.signupMode ?? "invite-only";
}

/** The name of an invitation's project; "" until known. */
export function useInvitedProject(code: string): string {
  const {data} = useResource(code ? [code] : null, signal =>
    api(apiPath`/invitations/${code}`, {signal, schema: invitationSchema}),
  );
  return data?.roomName ?? "";
}
