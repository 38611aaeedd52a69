/*
 * Lets a member exchange an account session for a short-lived token that works on one room's
 * knowledge pages. The grant remembers the room, the tool and the account token behind it. Each
 * external request looks the grant up by its bearer token, checks its expiry and account, and then
 * runs a single operation through `knowledgePages`.
 */
import {z} from "zod";
import {accounts} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";
import {HttpError} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";
import {knowledgePages} from "./knowledge-pages.ts";

/**
 * Four minutes, counted from issue; using a grant does not extend it.
 */
const GRANT_LIFETIME_MS = 240_000;

const digest = z.string().regex(/^[0-9a-f]{64}$/);
const grantRequestSchema = z.strictObject({
  clientSessionId: digest,
  sessionKey: digest,
  tool: z.enum(["codex", "claude", "external"]),
});

const operationSchema = z.discriminatedUnion("op", [
  z.strictObject({op: z.literal("status")}),
  z.strictObject({op: z.literal("list")}),
  z.strictObject({op: z.literal("read"), pageId: z.uuid()}),
  z.strictObject({op: z.literal("write"), title: z.string().trim().min(1).max(200), body: z.string()}),
]);

interface Grant {
  readonly id: string;
  readonly room: Room;
  /**
   * Looked up again on each use, so a grant stops working as soon as its account token does.
   */
  readonly accountToken: string;
  readonly tool: string;
  readonly expiresAt: number;
}

/** Short-lived grants with which coding agents outside the app use a project's knowledge pages. */
export const externalKnowledge = defineModule(core => {
  const {routes} = core;
  const people = accounts(core);
  const projects = rooms(core);
  const pages = knowledgePages(core);
  const grants = new Map<string, Grant>();
  const bearer = (header: string | undefined) => /^Bearer (\S+)$/.exec(header ?? "")?.[1] ?? "";

  routes.post("/rooms/:room/memory/external-sessions", async (ctx, roomId) => {
    people.authenticate(ctx);
    const {room} = projects.authorize(ctx, roomId);
    // All three fields must be well formed, but only `tool` is kept, to label the author of later
    // writes.
    const {tool} = await ctx.body(grantRequestSchema);
    const issued = {
      token: `lumoramem_${core.secret()}`,
      id: core.uuid(),
      expiresAt: core.now() + GRANT_LIFETIME_MS,
    };
    grants.set(issued.token, {...issued, room, tool, accountToken: bearer(ctx.header("authorization"))});
    return issued;
  });

  routes.delete("/rooms/:room/memory/external-sessions/:grant", (ctx, roomId, grantId) => {
    const {room} = projects.authorize(ctx, roomId);
    // Clients name a grant by its id while the map is keyed by token, hence the scan. The room
    // must match too, so a grant can be revoked only through its own room.
    const [token] = [...grants].find(([, grant]) => grant.room === room && grant.id === grantId) ?? [];
    if (!token) throw new HttpError(404, "This grant does not exist.");
    grants.delete(token);
  });

  routes.post("/project-memory/external", async ctx => {
    const grant = grants.get(bearer(ctx.header("authorization")));
    // The expiry moment itself is already too late: a grant issued at 1,000 ms works at 240,999
    // and fails at 241,000.
    const user = grant && grant.expiresAt > core.now() && people.byToken(grant.accountToken);
    if (!user) throw new HttpError(401, "This request needs a live grant.");
    const {room, tool} = grant;
    const operation = await ctx.body(operationSchema);
    switch (operation.op) {
      case "status":
        return {roomId: room.id, pages: pages.list(room).length};
      case "list":
        return {pages: pages.list(room).map(({id, title, revision}) => ({id, title, revision}))};
      case "read":
        // Histories run newest first, so this is the latest revision. An unknown page gives a 404
        // from `historyOf`.
        return pages.historyOf(room, operation.pageId)[0];
      case "write":
        // Pages are matched by title, so writing an existing title adds a revision to that page.
        return pages.save(
          room,
          {name: user.name, kind: "external", tool},
          {title: operation.title, body: operation.body},
        );
    }
  });

  return {
    /** The number of grants that have been issued and not revoked. */
    count: () => grants.size,
  };
});
