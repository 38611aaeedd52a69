import {z} from "zod";
import {defineModule} from "../core.ts";
import {createIdempotencyCache} from "../http/idempotency.ts";
import {HttpError} from "../http/router.ts";
import {accounts, type User} from "./accounts.ts";

export interface SignupInvitation {
  readonly id: string;
  readonly code: string;
  /** Short label that distinguishes invitations in the UI. */
  readonly mark: string;
  readonly note: string | null;
  readonly createdAt: number;
  readonly expiresAt: number;
  readonly inviter: User;
  status: "pending" | "accepted" | "revoked";
}

const TTL_MS = 14 * 24 * 60 * 60 * 1000;
const INITIAL_CREDITS = 5;
const CREDITS_PER_SIGNUP = 5;

/** Invitations to create an account, as opposed to joining a project. */
export const signupInvitations = defineModule(core => {
  const people = accounts(core);
  const once = createIdempotencyCache<SignupInvitation>();
  const invitations = new Map<string, SignupInvitation>();

  /** Throws 404 for an unknown code and 410 for a used, revoked or expired one. */
  function findValid(code: string): SignupInvitation {
    const invitation = invitations.get(code);
    if (!invitation)
      throw new HttpError(404, "This invitation is not valid. Ask your friend for a new link.");
    if (invitation.status !== "pending")
      throw new HttpError(
        410,
        "This invitation was already used or taken back. Ask your friend for a new link.",
      );
    if (invitation.expiresAt <= core.now())
      throw new HttpError(410, "This invitation expired. Ask your friend for a new link.");
    return invitation;
  }

  core.routes.post("/access/preview", async ctx => {
    const {code} = await ctx.body(z.strictObject({code: z.string()}));
    const {inviter, note, mark, expiresAt, status} = findValid(code);
    return {
      inviter: {id: inviter.id, name: inviter.name, image: inviter.image},
      note,
      mark,
      expiresAt,
      status,
    };
  });

  function create(inviter: User, note: string | null = null): SignupInvitation {
    const id = core.uuid();
    const createdAt = core.now();
    const invitation: SignupInvitation = {
      id,
      code: `access_${id}.${core.secret()}`,
      mark: id.slice(0, 4),
      note,
      createdAt,
      expiresAt: createdAt + TTL_MS,
      inviter,
      status: "pending",
    };
    invitations.set(invitation.code, invitation);
    return invitation;
  }

  function describe({inviter: _, note, createdAt, ...invitation}: SignupInvitation) {
    const isExpired = invitation.status === "pending" && invitation.expiresAt <= core.now();
    return {
      ...invitation,
      status: isExpired ? "expired" : invitation.status,
      note: note ?? "",
      createdAt: new Date(createdAt).toISOString(),
      refunded: isExpired || invitation.status === "revoked",
    };
  }

  const sentBy = (user: User) => [...invitations.values()].filter(({inviter}) => inviter === user).reverse();

  function listFor(user: User) {
    const sent = sentBy(user).map(describe);
    const spent = sent.filter(({refunded}) => !refunded).length;
    const signups = sent.filter(({status}) => status === "accepted").length;
    return {credits: INITIAL_CREDITS - spent + signups * CREDITS_PER_SIGNUP, invitations: sent};
  }

  core.routes.get("/access/invitations", ctx => listFor(people.authenticate(ctx)));

  core.routes.post("/access/invitations", async ctx => {
    const user = people.authenticate(ctx);
    const {requestId, note} = await ctx.body(
      z.strictObject({requestId: z.uuid(), note: z.string().max(240)}),
    );
    const invitation = once(`${user.id}:${requestId}`, note, () => {
      if (listFor(user).credits < 1) throw new HttpError(409, "You have no invitations left.");
      return create(user, note || null);
    });
    return describe(invitation);
  });

  core.routes.post("/access/invitations/:id/revoke", async (ctx, id) => {
    const user = people.authenticate(ctx);
    await ctx.body(z.strictObject({}));
    const invitation = sentBy(user).find(candidate => candidate.id === id);
    if (!invitation) throw new HttpError(404, "This invitation does not exist.");
    if (invitation.status === "accepted")
      throw new HttpError(409, "Your friend already used this invitation.");
    invitation.status = "revoked";
    return listFor(user);
  });

  return {
    findValid,
    create,
    accept(code: string): void {
      findValid(code).status = "accepted";
    },
  };
});
