import * as z from "zod/mini";
import {loadInvitationPreview} from "../lib/people/invitations/invitation-preview.ts";
import {api} from "../lib/service/api.ts";
import {useResource} from "../lib/state/use-resource.ts";

// The sign-in screen works without any of these values, so load errors are not shown.

const DELIVERY_POLL_MS = 30_000;

const accountConfigSchema = z.object({emailDelivery: z.string()});
const accessConfigSchema = z.object({signupMode: z.string()});

/** How sign-in links are delivered: "local", "email", "unavailable" or another value; "" until known. */
export function useEmailDelivery(): string {
  const {data} = useResource([], signal => api("/account/config", {schema: accountConfigSchema, signal}), {
    interval: DELIVERY_POLL_MS,
  });
  return data?.emailDelivery ?? "";
}

/** Who may sign up; "invite-only" until known. */
export function useSignupMode(): string {
  const {data} = useResource([], signal => api("/access/config", {schema: accessConfigSchema, signal}));
  return data?.signupMode ?? "invite-only";
}

/** The name of the project that an invitation code is for; "" until known. */
export function useInvitedProject(code: string): string {
  const {data} = useResource(code ? [code] : null, signal => loadInvitationPreview(code, signal));
  return data?.roomName ?? "";
}
