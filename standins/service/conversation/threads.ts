/*
 * Holds each room's threads in memory and decides who may use a thread's agent. Everything goes
 * through `list`, which creates a room's first thread on demand and returns the stored array
 * itself, so `create` and `remove` change it in place. The routes create, rename and archive
 * threads and then notify the room, while other modules use the returned functions for lookups and
 * ownership checks.
 */
import {z} from "zod";
import type {Thread} from "#shared/service/records.ts";
import type {User} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";
import {HttpError} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";

/** `titlePending` is true until the thread is named by its first message or by a rename. */
export type StoredThread = {-readonly [Field in keyof Thread]: Thread[Field]} & {titlePending: boolean};

/** The threads (sessions) of each room. */
export const threads = defineModule(core => {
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

  /** A new room starts with one empty thread that belongs to its owner. */
  function list(room: Room): StoredThread[] {
    // The owner is taken to be the first key of `members`, so this depends on their insertion
    // order. Once the array is stored it is kept even when empty, so removing the last thread does
    // not bring a new one.
    const existing = byRoom.get(room.id) ?? [make(room.members.keys().next().value)];
    byRoom.set(room.id, existing);
    return existing;
  }
  projects.extendSnapshot(room => ({threads: list(room)}));

  function find(room: Room, id: string): StoredThread {
    const thread = list(room).find(candidate => candidate.id === id);
    if (!thread) throw new HttpError(404, "This session no longer exists.");
    return thread;
  }

  /** Like `find`, but throws 403 unless the member may use the thread's agent. */
  function findOwn(room: Room, id: string, memberId: string): StoredThread {
    const thread = find(room, id);
    if (!isOwn(thread, memberId))
      throw new HttpError(403, "The session’s owner approves requests to its AI.");
    return thread;
  }
  // A thread without an owner counts as everyone's own.
  const isOwn = ({ownerId}: StoredThread, memberId: string) => ownerId === undefined || ownerId === memberId;

  // Does not notify the room; the caller does that once its changes are complete.
  function create(room: Room, owner: User, title?: string): StoredThread {
    const thread = make(owner.id, title);
    list(room).push(thread);
    return thread;
  }

  core.routes.post("/rooms/:room/threads", async (ctx, id) => {
    const {room, user} = projects.authorize(ctx, id);
    await ctx.body(z.strictObject({}));
    const thread = create(room, user);
    projects.notifyChanged(room);
    return thread;
  });

  core.routes.patch("/rooms/:room/threads/:thread", async (ctx, id, threadId) => {
    const {room} = projects.authorize(ctx, id);
    const thread = find(room, threadId);
    // Both shapes are strict, so a request either archives or renames, and a body with both fields
    // is rejected. The title is trimmed before its length is checked, so one made of spaces fails.
    const change = await ctx.body(
      z.union([
        z.strictObject({archived: z.boolean()}),
        z.strictObject({title: z.string().trim().min(1).max(80)}),
      ]),
    );
    // Unarchiving resets the time to null. A rename also clears `titlePending`, or else the next
    // message would replace the chosen title.
    if ("archived" in change) thread.archivedAt = change.archived ? new Date(core.now()).toISOString() : null;
    else Object.assign(thread, {title: change.title, titlePending: false});
    projects.notifyChanged(room);
    return thread;
  });

  return {
    list,
    find,
    findOwn,
    isOwn,
    create,
    /** Simulates another member deleting a thread. */
    remove(room: Room, id: string): void {
      // `find` throws 404 for an unknown id before `splice` runs. Without it, an index of -1 would
      // remove the last thread.
      list(room).splice(list(room).indexOf(find(room, id)), 1);
      projects.notifyChanged(room);
    },
  };
});
