/*
 * Models the OAuth flow in three steps: a request creates a pending authorization under a secret
 * state, `approve` marks it as approved, and completing it connects the account. Pending
 * authorizations and connected accounts live in memory. Other GitHub code uses `connectedSession`
 * as its entry check.
 */
import {z} from "zod";
import {accounts, type User} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";
import {HttpError, type RequestContext} from "../http/router.ts";

const AUTHORIZATION_LIFETIME_MS = 600_000;

interface PendingAuthorization {
  readonly user: User;
  readonly expiresAt: number;
  approved: boolean;
}

/** Connects accounts to GitHub through its OAuth page. Without `githubFolder`, every GitHub route is a 404. */
export const githubAuthorization = defineModule(core => {
  const {routes, settings} = core;
  const people = accounts(core);
  const connected = new Set<User>();
  const pending = new Map<string, PendingAuthorization>();

  function sessionOf(ctx: RequestContext) {
    // The session comes first, so a request without one fails with its own error before it learns
    // whether GitHub is offered.
    const session = people.sessionOf(ctx);
    if (settings.githubFolder === undefined) throw new HttpError(404, "This service does not offer GitHub.");
    return session;
  }

  async function pendingFor(ctx: RequestContext) {
    const {user} = sessionOf(ctx);
    const {state} = await ctx.body(z.strictObject({state: z.string()}));
    const authorization = pending.get(state);
    // An unknown state, another account's state and an expired one get the same answer. The first
    // comparison also catches a missing entry, so `expiresAt` is read only when there is one. At
    // exactly ten minutes the authorization has ended.
    if (authorization?.user !== user || authorization.expiresAt <= core.now())
      throw new HttpError(404, "This authorization has ended.");
    return {state, ...authorization};
  }

  routes.get("/tobble/github/identity", ctx => {
    const {id, user} = sessionOf(ctx);
    return {actorId: user.id, sessionId: id};
  });
  routes.get("/tobble/github/connection", ctx => ({connected: connected.has(sessionOf(ctx).user)}));
  routes.post("/tobble/github/authorization", async ctx => {
    const {user} = sessionOf(ctx);
    await ctx.body(z.strictObject({}));
    const state = core.secret();
    pending.set(state, {user, expiresAt: core.now() + AUTHORIZATION_LIFETIME_MS, approved: false});
    return {state, url: `https://github.com/login/oauth/authorize?client_id=lumora-stand-in&state=${state}`};
  });
  routes.post("/tobble/github/authorization/complete", async ctx => {
    const {state, user, approved} = await pendingFor(ctx);
    // Until the approval the entry stays, so the app can ask again. Afterwards it is gone, and
    // completing it a second time gives a 404.
    if (approved) {
      pending.delete(state);
      connected.add(user);
    }
    return {ready: approved};
  });
  routes.post("/tobble/github/authorization/cancel", async ctx => {
    pending.delete((await pendingFor(ctx)).state);
    return {};
  });

  return {
    /** Returns the request's session. Throws 401, 404, or 403 if the account is not connected. */
    connectedSession(ctx: RequestContext) {
      const session = sessionOf(ctx);
      if (!connected.has(session.user)) throw new HttpError(403, "Connect GitHub first.");
      return session;
    },
    /** Connects an account without the browser. */
    connect: (user: User) => void connected.add(user),
    /** Simulates the user approving on the page that the app opened. */
    approve(url: string): void {
      const authorization = pending.get(new URL(url).searchParams.get("state") ?? "");
      if (!authorization) throw new Error(`No authorization is pending for ${url}`);
      authorization.approved = true;
    },
  };
});
