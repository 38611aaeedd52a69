import {z} from "zod";
import {defineModule} from "../core.ts";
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

/** Invitations to create an account, as opposed to joining a project. */
export const signupInvitations = defineModule(core => {
  accounts(core);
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

  return {
    findValid,
    create(inviter: User, note: string | null = null): SignupInvitation {
      const id = core.uuid();
      const secret = core.secret();
      const createdAt = core.now();
      const invitation: SignupInvitation = {
        id,
        code: `access_${id}.${secret}`,
        mark: id.slice(0, 4),
        note,
        createdAt,
        expiresAt: createdAt + TTL_MS,
        inviter,
        status: "pending",
      };
      invitations.set(invitation.code, invitation);
      return invitation;
    },
    accept(code: string): void {
      findValid(code).status = "accepted";
    },
  };
});
