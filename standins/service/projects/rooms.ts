import {z} from "zod";
import type {Member} from "#shared/service/records.ts";
import {accounts, type User} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";
import {HttpError, type RequestContext} from "../http/router.ts";

export type Role = "owner" | "editor";

/** The stored state of a project. Clients receive snapshots of it. */
export interface Room {
  readonly id: string;
  name: string;
  readonly createdAt: string;
  updatedAt: string;
  revision: number;
  readonly inviteCode: string;
  /** Whether the owner's friends may watch the project. */
  visible: boolean;
  /** Keyed by user id, in join order. */
  readonly members: Map<string, {readonly role: Role; readonly color: string}>;
}

export interface RoomAccess {
  readonly user: User;
  readonly room: Room;
  readonly member: Member;
}

const COLORS = ["#3559b7", "#bd523b", "#33735b", "#8752a1", "#a8641a", "#1f7a8c", "#b03a6f", "#5d6b1f"];

const roomName = z.string().trim().min(1).max(80);

/** Rooms (projects) and their members. Every change is broadcast as a snapshot. */
export const rooms = defineModule(core => {
  const {routes, sockets} = core;
  const people = accounts(core);
  const all = new Map<string, Room>();
  const snapshotExtensions = new Set<(room: Room) => object>();
  const changeListeners = new Set<(room: Room) => void>();
  const joinListeners = new Set<(room: Room) => void>();
  const removalListeners = new Set<(room: Room, userId: string) => void>();

  function memberOf(room: Room, userId: string): Member | undefined {
    const user = people.byId(userId);
    const membership = room.members.get(userId);
    return user && membership && {id: user.id, name: user.name, image: user.image, ...membership};
  }

  function accessFor(user: User, roomId: string): RoomAccess {
    const room = all.get(roomId);
    if (!room) throw new HttpError(404, "This project no longer exists.");
    const member = memberOf(room, user.id);
    if (!member) throw new HttpError(403, "You do not have access to this project.");
    return {user, room, member};
  }

  function snapshot(room: Room): object {
    const {id, name, createdAt, revision} = room;
    return Object.assign(
      {id, name, createdAt, revision},
      ...[...snapshotExtensions].map(extend => extend(room)),
    );
  }

  const channel = (room: Room) => `room:${room.id}`;

  function notifyChanged(room: Room): void {
    room.revision += 1;
    room.updatedAt = new Date(core.now()).toISOString();
    sockets.to(channel(room)).emit("snapshot", snapshot(room));
    for (const listener of changeListeners) listener(room);
  }

  function join(room: Room, user: User, role: Role): void {
    if (room.members.has(user.id)) return;
    room.members.set(user.id, {role, color: COLORS[room.members.size % COLORS.length] ?? "#3559b7"});
    for (const listener of joinListeners) listener(room);
  }

  function create(owner: User, name: string): Room {
    const now = new Date(core.now()).toISOString();
    const room: Room = {
      id: core.id("room"),
      name,
      createdAt: now,
      updatedAt: now,
      revision: 1,
      inviteCode: `project_${core.secret()}`,
      visible: false,
      members: new Map(),
    };
    all.set(room.id, room);
    join(room, owner, "owner");
    return room;
  }

  /** The response to creating, opening or joining a room. */
  function bundle(ctx: RequestContext, roomId: string): object {
    const {room, member} = accessFor(people.authenticate(ctx), roomId);
    const token = ctx.header("authorization")?.slice("Bearer ".length);
    return {room: snapshot(room), member, token, inviteCode: room.inviteCode};
  }

  routes.get("/rooms", ctx => {
    const user = people.authenticate(ctx);
    const own = [...all.values()].filter(room => room.members.has(user.id));
    return {
      rooms: own
        .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
        .map(room => ({
          id: room.id,
          name: room.name,
          role: room.members.get(user.id)?.role,
          updatedAt: room.updatedAt,
          private: !room.visible,
        })),
    };
  });
  routes.post("/rooms", async ctx => {
    const user = people.authenticate(ctx);
    const {name} = await ctx.body(z.strictObject({name: roomName, template: z.literal("blank")}));
    return bundle(ctx, create(user, name).id);
  });
  routes.get("/rooms/:room", (ctx, id) => snapshot(accessFor(people.authenticate(ctx), id).room));
  routes.patch("/rooms/:room", async (ctx, id) => {
    const {room, member} = accessFor(people.authenticate(ctx), id);
    const {name} = await ctx.body(z.strictObject({name: roomName}));
    if (member.role !== "owner") throw new HttpError(403, "Only the project’s owner can rename it.");
    room.name = name;
    notifyChanged(room);
    return {};
  });
  routes.post("/rooms/:room/open", async (ctx, id) => {
    await ctx.body(z.strictObject({}));
    return bundle(ctx, id);
  });

  return {
    all: () => [...all.values()],
    create,
    join,
    bundle,
    memberOf,
    snapshot,
    notifyChanged,
    channel,
    /** Returns the caller's access to a room, or throws 401, 403 or 404. */
    authorize: (ctx: RequestContext, roomId: string) => accessFor(people.authenticate(ctx), roomId),
    accessFor,
    /** Lets another module add fields to every snapshot. */
    extendSnapshot: (extend: (room: Room) => object) => void snapshotExtensions.add(extend),
    onChanged: (listener: (room: Room) => void) => void changeListeners.add(listener),
    /** Revokes a member's access and closes their sockets. */
    remove(room: Room, userId: string): void {
      if (!room.members.delete(userId)) return;
      for (const listener of removalListeners) listener(room, userId);
    },
    /** Also fires for the owner of a new room. */
    onJoined: (listener: (room: Room) => void) => void joinListeners.add(listener),
    onRemoved: (listener: (room: Room, userId: string) => void) => void removalListeners.add(listener),
  };
});
