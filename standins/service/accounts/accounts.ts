import {z} from "zod";
import {defineArea} from "../core.ts";
import {type Call, Refusal} from "../http/router.ts";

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

/** The people who use the service, and the tokens they are signed in with. */
export const accounts = defineArea(core => {
  const {routes, settings} = core;
  const users = new Map<string, User>();
  const sessions = new Map<string, Session>();
  const creationListeners = new Set<(user: User) => void>();
  const endListeners = new Set<(token: string) => void>();
  const changeListeners = new Set<(user: User) => void>();

  const tokenOf = (call: Call) => /^Bearer (\S+)$/.exec(call.header("authorization") ?? "")?.[1];

  function sessionOf(call: Call): Session {
    const session = sessions.get(tokenOf(call) ?? "");
    if (!session) throw new Refusal(401, "Sign in to continue.");
    return session;
  }

  /** The account with this address, made when there is none yet. */
  function userFor(email: string, name = ""): User {
    const address = email.toLowerCase();
    const held = [...users.values()].find(user => user.email === address);
    if (held) return held;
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

  /** Ends a token as if it had expired: requests answer 401, sockets close. */
  function endToken(token: string): void {
    if (!sessions.delete(token)) return;
    for (const listener of endListeners) listener(token);
  }

  routes.get("/auth/get-session", call => ({user: sessionOf(call).user}));
  routes.post("/auth/sign-out", async call => {
    await call.body(z.strictObject({}));
    endToken(sessionOf(call).token);
    return {success: true};
  });
  routes.post("/auth/update-user", async call => {
    const {user} = sessionOf(call);
    const change = await call.body(
      z.union([
        z.strictObject({name: z.string().trim().min(1).max(40)}),
        z.strictObject({image: z.string().regex(AVATAR).nullable()}),
      ]),
    );
    Object.assign(user, change);
    for (const listener of changeListeners) listener(user);
    return {status: true};
  });
  routes.get("/auth/list-sessions", call => {
    const {user} = sessionOf(call);
    return [...sessions.values()]
      .filter(session => session.user === user)
      .map(({id, token, userAgent, createdAt}) => ({id, token, userAgent, createdAt}));
  });
  routes.post("/auth/revoke-session", async call => {
    const {user} = sessionOf(call);
    const {token} = await call.body(z.strictObject({token: z.string()}));
    if (sessions.get(token)?.user === user) endToken(token);
    return {status: true};
  });
  routes.post("/auth/revoke-other-sessions", async call => {
    const own = sessionOf(call);
    await call.body(z.strictObject({}));
    for (const session of [...sessions.values()])
      if (session.user === own.user && session !== own) endToken(session.token);
    return {status: true};
  });

  routes.get("/account/config", () => ({emailDelivery: settings.emailDelivery}));
  routes.get("/access/config", () => ({signupMode: settings.signupMode}));
  routes.post("/account/development/session", async call => {
    const owner = sessionOf(call).user;
    const {slot} = await call.body(z.strictObject({slot: z.union([z.literal(1), z.literal(2)])}));
    if (!settings.testAccounts) throw new Refusal(403, "Test accounts are not enabled for this account.");
    const identity = userFor(`test-${slot}.${owner.id}@lumora.test`, `Test Tobble ${slot}`);
    return signIn(identity, call.header("user-agent"));
  });

  return {
    userFor,
    signIn,
    endToken,
    isMember: (email: string) => [...users.values()].some(user => user.email === email.toLowerCase()),
    byId: (id: string) => users.get(id),
    byToken: (token: string) => sessions.get(token)?.user,
    /** The account that makes this request, or a 401. */
    caller: (call: Call) => sessionOf(call).user,
    onCreated: (listener: (user: User) => void) => void creationListeners.add(listener),
    onTokenEnded: (listener: (token: string) => void) => void endListeners.add(listener),
    onUserChanged: (listener: (user: User) => void) => void changeListeners.add(listener),
  };
});
