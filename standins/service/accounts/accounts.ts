import {z} from "zod";
import {defineModule} from "../core.ts";
import {HttpError, type RequestContext} from "../http/router.ts";

export interface User {
  readonly id: string;
  name: string;
  readonly email: string;
  readonly emailVerified: true;
  image: string | null;
}

interface Session {
  readonly id: string;
  readonly token: string;
  readonly user: User;
  readonly userAgent: string | undefined;
  readonly createdAt: string;
}

const AVATAR = /^avatars\/tobbles\/([1-9]\d{0,3}|10000)\.webp$/;

/** User accounts and their session tokens. */
export const accounts = defineModule(core => {
  const {routes, settings} = core;
  const users = new Map<string, User>();
  const sessions = new Map<string, Session>();
  const creationListeners = new Set<(user: User) => void>();
  const revocationListeners = new Set<(token: string) => void>();
  const changeListeners = new Set<(user: User) => void>();

  const tokenOf = (ctx: RequestContext) => /^Bearer (\S+)$/.exec(ctx.header("authorization") ?? "")?.[1];

  function sessionOf(ctx: RequestContext): Session {
    const session = sessions.get(tokenOf(ctx) ?? "");
    if (!session) throw new HttpError(401, "Sign in to continue.");
    return session;
  }

  /** Finds or creates the account for an e-mail address. */
  function userFor(email: string, name = ""): User {
    const address = email.toLowerCase();
    const existing = [...users.values()].find(user => user.email === address);
    if (existing) return existing;
    const user: User = {id: core.id("user"), name, email: address, emailVerified: true, image: null};
    users.set(user.id, user);
    for (const listener of creationListeners) listener(user);
    return user;
  }

  function signIn(user: User, userAgent?: string): {token: string; user: User} {
    const token = core.secret();
    const createdAt = new Date(core.now()).toISOString();
    sessions.set(token, {id: core.id("session"), token, user, userAgent, createdAt});
    return {token, user};
  }

  /** Subsequent requests with the token get 401, and its sockets are closed. */
  function revokeToken(token: string): void {
    if (!sessions.delete(token)) return;
    for (const listener of revocationListeners) listener(token);
  }

  routes.get("/auth/get-session", ctx => ({user: sessionOf(ctx).user}));
  routes.post("/auth/sign-out", async ctx => {
    await ctx.body(z.strictObject({}));
    revokeToken(sessionOf(ctx).token);
    return {success: true};
  });
  routes.post("/auth/update-user", async ctx => {
    const {user} = sessionOf(ctx);
    const change = await ctx.body(
      z.union([
        z.strictObject({name: z.string().trim().min(1).max(40)}),
        z.strictObject({image: z.string().regex(AVATAR).nullable()}),
      ]),
    );
    Object.assign(user, change);
    for (const listener of changeListeners) listener(user);
    return {status: true};
  });
  routes.get("/auth/list-sessions", ctx => {
    const {user} = sessionOf(ctx);
    return [...sessions.values()]
      .filter(session => session.user === user)
      .map(({id, token, userAgent, createdAt}) => ({id, token, userAgent, createdAt}));
  });
  routes.post("/auth/revoke-session", async ctx => {
    const {user} = sessionOf(ctx);
    const {token} = await ctx.body(z.strictObject({token: z.string()}));
    if (sessions.get(token)?.user === user) revokeToken(token);
    return {status: true};
  });
  routes.post("/auth/revoke-other-sessions", async ctx => {
    const own = sessionOf(ctx);
    await ctx.body(z.strictObject({}));
    for (const session of [...sessions.values()])
      if (session.user === own.user && session !== own) revokeToken(session.token);
    return {status: true};
  });

  routes.get("/account/config", () => ({emailDelivery: settings.emailDelivery}));
  routes.get("/access/config", () => ({signupMode: settings.signupMode}));
  routes.post("/account/development/session", async ctx => {
    const owner = sessionOf(ctx).user;
    const {slot} = await ctx.body(z.strictObject({slot: z.union([z.literal(1), z.literal(2)])}));
    if (!settings.testAccounts) throw new HttpError(403, "Test accounts are not enabled for this account.");
    const identity = userFor(`test-${slot}.${owner.id}@lumora.test`, `Test Tobble ${slot}`);
    return signIn(identity, ctx.header("user-agent"));
  });

  return {
    userFor,
    signIn,
    revokeToken,
    isMember: (email: string) => [...users.values()].some(user => user.email === email.toLowerCase()),
    byId: (id: string) => users.get(id),
    byToken: (token: string) => sessions.get(token)?.user,
    /** Returns the request's session, or throws 401. */
    sessionOf,
    /** Returns the request's user, or throws 401. */
    authenticate: (ctx: RequestContext) => sessionOf(ctx).user,
    onCreated: (listener: (user: User) => void) => void creationListeners.add(listener),
    onTokenRevoked: (listener: (token: string) => void) => void revocationListeners.add(listener),
    onUserChanged: (listener: (user: User) => void) => void changeListeners.add(listener),
  };
});
