import {defineModule} from "../core.ts";
import {HttpError} from "../http/router.ts";
import {accounts, type User} from "./accounts.ts";

interface BrowserSignIn {
  readonly id: string;
  readonly site: string;
  readonly signedOut: boolean;
  readonly lastUsedAt?: string;
  readonly updatedAt: string;
  readonly createdAt: string;
}

/** The sites whose login a user saved at the end of a browser handoff. */
export const browserSignIns = defineModule(core => {
  const people = accounts(core);
  const byUser = new Map<User, readonly BrowserSignIn[]>();
  const listFor = (user: User) => byUser.get(user) ?? [];

  core.routes.get("/browser-sign-ins", ctx => ({signIns: listFor(people.authenticate(ctx))}));

  core.routes.delete("/browser-sign-ins/:id", (ctx, id) => {
    const user = people.authenticate(ctx);
    const others = listFor(user).filter(signIn => signIn.id !== id);
    if (others.length === listFor(user).length) throw new HttpError(404, "This sign-in does not exist.");
    byUser.set(user, others);
  });

  return {
    /** Replaces an earlier sign-in for the same site. */
    save(user: User, site: string, details: Partial<BrowserSignIn> = {}): void {
      const now = new Date(core.now()).toISOString();
      const signIn = {
        id: core.id("sign-in"),
        site,
        signedOut: false,
        updatedAt: now,
        createdAt: now,
        ...details,
      };
      byUser.set(user, [...listFor(user).filter(other => other.site !== site), signIn]);
    },
  };
});
