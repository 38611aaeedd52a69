/*
 * Stores each room's knowledge pages as full revision histories in memory, and serves lists,
 * searches, single revisions and writes. Nothing is edited in place: `write` puts a new revision
 * at the front of a page's history, and the front entry is the current page. The HTTP route names
 * the page and the revision it builds on, while `save` finds both from the title for callers
 * inside the service. Both end in `write`, so the revision and parent checks hold for either.
 */
import {z} from "zod";
import {defineModule} from "../core.ts";
import {createIdempotencyCache} from "../http/idempotency.ts";
import {HttpError, type RequestContext} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";

const BODY_MAX_BYTES = 65_536;
const PAGE_SIZE_MAX = 100;
const SNIPPET_LEAD = 30;
const SNIPPET_LENGTH = 120;

const writeSchema = z.strictObject({
  operationId: z.uuid(),
  pageId: z.uuid(),
  baseRevision: z.int().nonnegative(),
  parentId: z.uuid().nullable(),
  title: z
    .string()
    .max(200)
    .refine(title => title !== "" && title === title.trim()),
  body: z.string().refine(body => Buffer.byteLength(body) <= BODY_MAX_BYTES),
  archived: z.boolean(),
  summary: z.string().min(1).max(200),
});
type PageWrite = Omit<z.infer<typeof writeSchema>, "operationId">;

export interface PageAuthor {
  readonly name: string;
  readonly kind: "person" | "agent" | "external";
  readonly harnessId?: string;
  readonly tool?: string;
}

/**
 * A stored revision replaces the request's `pageId` and `baseRevision` with its own `id` and
 * `revision`.
 */
export interface PageRevision extends Omit<PageWrite, "pageId" | "baseRevision"> {
  readonly id: string;
  readonly revision: number;
  readonly updatedAt: string;
  readonly author: PageAuthor;
}

/** The cursor is the key of the last item returned. */
function paginate<Item>(
  ctx: RequestContext,
  items: readonly Item[],
  cursorName: string,
  keyOf: (item: Item) => string,
) {
  // A missing limit becomes 0 and is rejected below, so clients must send one.
  const limit = Number(ctx.query.get("limit"));
  const cursor = ctx.query.get(cursorName);
  // An item found at index 4 gives a start of 5. No match gives -1 + 1 = 0, which is right without
  // a cursor but means an unknown key when there is one; the check below tells the two apart.
  const start = items.findIndex(item => keyOf(item) === cursor) + 1;
  if (!Number.isInteger(limit) || limit < 1 || limit > PAGE_SIZE_MAX || (cursor !== null && start === 0))
    throw new HttpError(400, "The limit or the cursor is not valid.");
  const pages = items.slice(start, start + limit);
  const last = pages.at(-1);
  // With 5 items and a limit of 2, the page that starts at 4 ends the list, since 4 + 2 is not
  // below 5, and its cursor is null.
  return {pages, nextCursor: last && start + limit < items.length ? keyOf(last) : null};
}

function search(pages: readonly PageRevision[], query: string) {
  // Each word must occur somewhere in the title or body, in any order and regardless of case. An
  // empty query splits into one empty word and so matches every page.
  const words = query.toLowerCase().split(/\s+/);
  return pages
    .filter(({title, body}) => words.every(word => `${title} ${body}`.toLowerCase().includes(word)))
    .map(page => {
      // Runs of whitespace and common Markdown marks become single spaces, so the snippet reads as
      // one line.
      const text = page.body.replaceAll(/[\s#*`|]+/g, " ").trim();
      // A first word at position 50 starts the snippet at 20, after an ellipsis. If it occurs only
      // in the title, `indexOf` gives -1 and the snippet starts at 0.
      const start = Math.max(0, text.toLowerCase().indexOf(words[0] ?? "") - SNIPPET_LEAD);
      return {...page, snippet: (start > 0 ? "…" : "") + text.slice(start, start + SNIPPET_LENGTH)};
    });
}

/** Knowledge pages with every revision, search, and writes against a base revision. */
export const knowledgePages = defineModule(core => {
  const {routes} = core;
  const projects = rooms(core);
  /** Each page's revisions, newest first. */
  const byRoom = new Map<Room, Map<string, readonly PageRevision[]>>();
  const once = createIdempotencyCache<PageRevision>();

  // A page's place in the map is set by its first write. Later revisions reuse the key, so editing
  // a page does not move it in the list.
  const list = (room: Room) =>
    [...(byRoom.get(room)?.values() ?? [])].flatMap(history => history.slice(0, 1));

  function historyOf(room: Room, pageId: string): readonly PageRevision[] {
    const history = byRoom.get(room)?.get(pageId);
    if (!history) throw new HttpError(404, "This page does not exist.");
    return history;
  }

  function write(room: Room, author: PageAuthor, request: PageWrite, time = core.now()): PageRevision {
    const {pageId: id, baseRevision, ...content} = request;
    const pages = byRoom.get(room) ?? new Map<string, readonly PageRevision[]>();
    const history = pages.get(id) ?? [];
    // Revisions count up from 1 without gaps, so the history's length is the latest revision
    // number. A new page must quote 0, and a page with 3 revisions accepts only 3 and gets
    // revision 4.
    if (baseRevision !== history.length) throw new HttpError(409, "This page has a newer revision.");
    // Walks up from the requested parent and fails on meeting the page itself. A parent that does
    // not exist gives a 404 from `historyOf`. The walk ends because this check keeps every stored
    // chain free of loops.
    for (let parent = content.parentId; parent; parent = historyOf(room, parent)[0]?.parentId ?? null)
      if (parent === id) throw new HttpError(400, "A page cannot be moved below itself.");
    const page = {
      id,
      ...content,
      revision: baseRevision + 1,
      updatedAt: new Date(time).toISOString(),
      author,
    };
    // Stored only after the checks have passed, so a refused write leaves nothing behind.
    byRoom.set(room, pages.set(id, [page, ...history]));
    return page;
  }

  routes.get("/rooms/:room/memory/pages", (ctx, id) => {
    const withArchived = ctx.query.get("archived") === "true";
    const pages = list(projects.authorize(ctx, id).room).filter(page => withArchived || !page.archived);
    const query = ctx.query.get("query");
    return paginate(ctx, query === null ? pages : search(pages, query), "after", page => page.id);
  });

  routes.get("/rooms/:room/memory/pages/:page", (ctx, id, pageId) => {
    const wanted = ctx.query.get("revision");
    const history = historyOf(projects.authorize(ctx, id).room, pageId);
    // Without a wanted revision the first entry matches, which is the latest one.
    const page = history.find(({revision}) => wanted === null || String(revision) === wanted);
    if (!page) throw new HttpError(404, "This revision does not exist.");
    return page;
  });

  routes.get("/rooms/:room/memory/pages/:page/history", (ctx, id, pageId) =>
    paginate(ctx, historyOf(projects.authorize(ctx, id).room, pageId), "before", page =>
      String(page.revision),
    ),
  );

  routes.post("/rooms/:room/memory/writes", async (ctx, id) => {
    const {room, user} = projects.authorize(ctx, id);
    // The operation id identifies the request to `once` and does not become part of the page.
    const {operationId, ...request} = await ctx.body(writeSchema);
    return once(`${room.id} ${operationId}`, request, () =>
      write(room, {name: user.name, kind: "person"}, request),
    );
  });

  return {
    /** The latest revision of each page, in order of creation. */
    list,
    historyOf,

    /** Saves a new page, or the next revision of the page that has this title. */
    save(
      room: Room,
      author: PageAuthor,
      fields: Pick<PageWrite, "title"> &
        Partial<Pick<PageWrite, "body" | "parentId" | "archived" | "summary">>,
      time?: number,
    ): PageRevision {
      // Only current titles are compared, so a title that a page had before a rename no longer
      // finds it. Archived pages do match.
      const previous = list(room).find(({title}) => title === fields.title);
      const {id = core.uuid(), revision = 0, body = "", parentId = null, archived = false} = previous ?? {};
      const summary = previous ? "Edited page" : "Created page";
      // Fields the caller leaves out carry over from the previous revision, and `fields` comes
      // last to override them. An archived page therefore stays archived unless the caller says
      // otherwise.
      const request = {pageId: id, baseRevision: revision, body, parentId, archived, summary, ...fields};
      return write(room, author, request, time);
    },
  };
});
