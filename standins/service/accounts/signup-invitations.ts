import {z} from "zod";
import {defineArea} from "../core.ts";
import {Refusal} from "../http/router.ts";
import {accounts, type User} from "./accounts.ts";

export interface SignupInvitation {
  readonly id: string;
  readonly code: string;
  /** A few letters that tell one ticket from another. */
  readonly mark: string;
  readonly note: string | null;
  readonly createdAt: number;
  readonly expiresAt: number;
  readonly inviter: User;
  status: "pending" | "accepted" | "revoked";
}

const LIFE_MS = 14 * 24 * 60 * 60 * 1000;

/** Invitations by which a member lets a friend join the service itself. */
export const signupInvitations = defineArea(core => {
  accounts(core);
  const invitations = new Map<string, SignupInvitation>();

  /** The invitation that this code opens, or the reason why it does not. */
  function open(code: string): SignupInvitation {
    const invitation = invitations.get(code);
    if (!invitation) throw new Refusal(404, "This invitation is not valid. Ask your friend for a new link.");
    if (invitation.status !== "pending")
      throw new Refusal(
        410,
        "This invitation was already used or taken back. Ask your friend for a new link.",
      );
    if (invitation.expiresAt <= core.now())
      throw new Refusal(410, "This invitation expired. Ask your friend for a new link.");
    return invitation;
  }

  core.routes.post("/access/preview", async call => {
    const {code} = await call.body(z.strictObject({code: z.string()}));
    const {inviter, note, mark, expiresAt, status} = open(code);
    return {
      inviter: {id: inviter.id, name: inviter.name, image: inviter.image},
      note,
      mark,
      expiresAt,
      status,
    };
  });

  return {
    open,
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
        expiresAt: createdAt + LIFE_MS,
        inviter,
        status: "pending",
      };
      invitations.set(invitation.code, invitation);
      return invitation;
    },
    accept(code: string): void {
      open(code).status = "accepted";
    },
  };
});
