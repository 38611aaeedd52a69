import {z} from "zod";
import type {Thread} from "#shared/service/records.ts";
import type {User} from "../accounts/accounts.ts";
import {defineArea} from "../core.ts";
import {Refusal} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";

/** A session, with the one field that only the service changes: whether its title is still to be found. */
export type StoredThread = {-readonly [Field in keyof Thread]: Thread[Field]} & {titlePending: boolean};

/** The sessions of each project. */
export const threads = defineArea(core => {
  const projects = rooms(core);
  const byRoom = new Map<string, StoredThread[]>();

  function make(ownerId: string | undefined, title?: string): StoredThread {
    const createdAt = new Date(core.now()).toISOString();
    return {
      id: core.id("thread"),
      title: title ?? "New session",
      titlePending: title === undefined,
      ownerId,
      createdAt,
      archivedAt: null,
    };
  }

  /** A project's sessions; a new project begins with an empty one of its owner. */
  function list(room: Room): StoredThread[] {
    const held = byRoom.get(room.id) ?? [make(room.members.keys().next().value)];
    byRoom.set(room.id, held);
    return held;
  }
  projects.describe(room => ({threads: list(room)}));

  function find(room: Room, id: string): StoredThread {
    const thread = list(room).find(candidate => candidate.id === id);
    if (!thread) throw new Refusal(404, "This session no longer exists.");
    return thread;
  }

  /** A session whose agent this member may use; others ask its owner. */
  function findOwn(room: Room, id: string, memberId: string): StoredThread {
    const thread = find(room, id);
    if (!isOwn(thread, memberId)) throw new Refusal(403, "The session’s owner approves requests to its AI.");
    return thread;
  }
  const isOwn = ({ownerId}: StoredThread, memberId: string) => ownerId === undefined || ownerId === memberId;

  function create(room: Room, owner: User, title?: string): StoredThread {
    const thread = make(owner.id, title);
    list(room).push(thread);
    return thread;
  }

  core.routes.post("/rooms/:room/threads", async (call, id) => {
    const {room, user} = projects.enter(call, id);
    await call.body(z.strictObject({}));
    const thread = create(room, user);
    projects.changed(room);
    return thread;
  });

  core.routes.patch("/rooms/:room/threads/:thread", async (call, id, threadId) => {
    const {room} = projects.enter(call, id);
    const thread = find(room, threadId);
    const change = await call.body(
      z.union([
        z.strictObject({archived: z.boolean()}),
        z.strictObject({title: z.string().trim().min(1).max(80)}),
      ]),
    );
    if ("archived" in change) thread.archivedAt = change.archived ? new Date(core.now()).toISOString() : null;
    else Object.assign(thread, {title: change.title, titlePending: false});
    projects.changed(room);
    return thread;
  });

  return {
    list,
    find,
    findOwn,
    isOwn,
    create,
    /** Removes a session, as another member may. */
    remove(room: Room, id: string): void {
      list(room).splice(list(room).indexOf(find(room, id)), 1);
      projects.changed(room);
    },
  };
});
