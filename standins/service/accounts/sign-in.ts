import {createHash, timingSafeEqual} from "node:crypto";
import {z} from "zod";
import {defineArea} from "../core.ts";
import {Refusal} from "../http/router.ts";
import {accounts} from "./accounts.ts";
import {signupInvitations} from "./signup-invitations.ts";

/** An e-mail that the service would have sent. */
export interface Mail {
  readonly to: string;
  readonly requestId: string;
  /** The link to open: a page of the service, or "orbelle://auth…" when the desktop program asked. */
  readonly link: string;
  /** The desktop program's other kind of link, with an e-mail token in place of a code. */
  readonly tokenLink?: string;
}

interface LinkRequest {
  readonly email: string;
  readonly challenge: string;
  readonly code: string;
  readonly token: string;
  readonly expiresAt: number;
  readonly invitationCode: string | undefined;
}

const LINK_LIFE_MS = 15 * 60 * 1000;
const secret = z.string().regex(/^[A-Za-z0-9_-]{43}$/);

/** Sign-in by a mailed link that only the device that asked for it can turn into a token. */
export const signIn = defineArea(core => {
  const {routes, settings} = core;
  const people = accounts(core);
  const invitations = signupInvitations(core);
  const requests = new Map<string, LinkRequest>();
  const outbox: Mail[] = [];
  const mailListeners = new Set<(mail: Mail) => void>();

  function held(requestId: string, verifier: string): LinkRequest {
    const request = requests.get(requestId);
    if (!request || !sameText(digest(verifier), request.challenge))
      throw new Refusal(400, "This sign-in link does not belong to this device. Request a new link.");
    if (request.expiresAt <= core.now()) {
      requests.delete(requestId);
      throw new Refusal(400, "This sign-in link has expired. Request a new link.");
    }
    return request;
  }

  /** One credential ends the request, so neither it nor the other one works again. */
  function complete(requestId: string, request: LinkRequest, userAgent: string | undefined) {
    requests.delete(requestId);
    if (request.invitationCode && !people.isMember(request.email)) invitations.accept(request.invitationCode);
    return {status: "complete", ...people.signIn(people.userFor(request.email), userAgent)};
  }

  routes.post("/account/magic-link/request", async call => {
    const {email, challenge, handoff, invitationCode} = await call.body(
      z.strictObject({
        email: z
          .string()
          .max(254)
          .regex(/^[^\s@]+@[^\s@]+\.[^\s@]+$/),
        challenge: secret,
        handoff: z.literal("desktop").optional(),
        invitationCode: z.string().optional(),
      }),
    );
    if (settings.emailDelivery === "unavailable")
      throw new Refusal(503, "Sign-in is not set up yet. Try again later.");
    if (invitationCode !== undefined) invitations.open(invitationCode);
    else if (settings.signupMode === "invite-only" && !people.isMember(email))
      throw new Refusal(403, "New members need an invitation from a friend.");
    const requestId = core.secret();
    const code = core.secret();
    const token = core.secret();
    const expiresAt = core.now() + LINK_LIFE_MS;
    requests.set(requestId, {email, challenge, code, token, expiresAt, invitationCode});
    const mail: Mail = handoff
      ? {
          to: email,
          requestId,
          link: `orbelle://auth?request=${requestId}&code=${code}`,
          tokenLink: `orbelle://auth?request=${requestId}&token=${token}`,
        }
      : {to: email, requestId, link: `${core.address()}/#auth-request=${requestId}&code=${code}`};
    outbox.push(mail);
    for (const listener of mailListeners) listener(mail);
    return {requestId, expiresAt: new Date(expiresAt).toISOString()};
  });

  routes.post("/account/magic-link/exchange", async call => {
    const {requestId, verifier, code} = await call.body(
      z.strictObject({requestId: secret, verifier: secret, code: secret}),
    );
    const request = held(requestId, verifier);
    if (!sameText(code, request.code)) throw new Refusal(400, "This sign-in link is not valid.");
    return complete(requestId, request, call.header("user-agent"));
  });

  routes.post("/account/magic-link/redeem", async call => {
    const {requestId, verifier, token} = await call.body(
      z.strictObject({requestId: secret, verifier: secret, token: secret}),
    );
    const request = held(requestId, verifier);
    if (!sameText(token, request.token)) throw new Refusal(400, "This sign-in link is not valid.");
    return complete(requestId, request, call.header("user-agent"));
  });

  routes.post("/account/magic-link/cancel", async call => {
    const {requestId, verifier} = await call.body(z.strictObject({requestId: secret, verifier: secret}));
    held(requestId, verifier);
    requests.delete(requestId);
    return {};
  });

  return {outbox, onMail: (listener: (mail: Mail) => void) => void mailListeners.add(listener)};
});

function digest(text: string): string {
  return createHash("sha256").update(text).digest("base64url");
}

function sameText(one: string, other: string): boolean {
  return one.length === other.length && timingSafeEqual(Buffer.from(one), Buffer.from(other));
}
