import {z} from "zod";
import type {Member} from "#shared/service/records.ts";
import {accounts, type User} from "../accounts/accounts.ts";
import {defineArea} from "../core.ts";
import {type Call, Refusal} from "../http/router.ts";

export type Role = "owner" | "editor";

/** A project as the service keeps it; its members see a snapshot. */
export interface Room {
  readonly id: string;
  name: string;
  readonly createdAt: string;
  updatedAt: string;
  revision: number;
  readonly inviteCode: string;
  /** Whether the members' friends see the project. */
  visible: boolean;
  /** Account id → role and colour, in the order in which they joined. */
  readonly members: Map<string, {readonly role: Role; readonly color: string}>;
}

export interface Visit {
  readonly user: User;
  readonly room: Room;
  readonly member: Member;
}

const COLORS = ["#3559b7", "#bd523b", "#33735b", "#8752a1", "#a8641a", "#1f7a8c", "#b03a6f", "#5d6b1f"];

const roomName = z.string().trim().min(1).max(80);

/** The projects with their members; every change of one reaches its open windows as a snapshot. */
export const rooms = defineArea(core => {
  const {routes, sockets} = core;
  const people = accounts(core);
  const all = new Map<string, Room>();
  const parts = new Set<(room: Room) => object>();
  const changeListeners = new Set<(room: Room) => void>();
  const removalListeners = new Set<(room: Room, userId: string) => void>();

  function memberOf(room: Room, userId: string): Member | undefined {
    const user = people.byId(userId);
    const membership = room.members.get(userId);
    return user && membership && {id: user.id, name: user.name, image: user.image, ...membership};
  }

  function visit(user: User, roomId: string): Visit {
    const room = all.get(roomId);
    if (!room) throw new Refusal(404, "This project no longer exists.");
    const member = memberOf(room, user.id);
    if (!member) throw new Refusal(403, "You do not have access to this project.");
    return {user, room, member};
  }

  /** The whole project as its members see it. */
  function snapshot(room: Room): object {
    const {id, name, createdAt, revision} = room;
    return Object.assign({id, name, createdAt, revision}, ...[...parts].map(part => part(room)));
  }

  const channel = (room: Room) => `room:${room.id}`;

  function changed(room: Room): void {
    room.revision += 1;
    room.updatedAt = new Date(core.now()).toISOString();
    sockets.to(channel(room)).emit("snapshot", snapshot(room));
    for (const listener of changeListeners) listener(room);
  }

  function join(room: Room, user: User, role: Role): void {
    if (room.members.has(user.id)) return;
    room.members.set(user.id, {role, color: COLORS[room.members.size % COLORS.length] ?? "#3559b7"});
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
      visible: true,
      members: new Map(),
    };
    all.set(room.id, room);
    join(room, owner, "owner");
    return room;
  }

  /** What a window needs to show a project to the caller. */
  function bundle(call: Call, roomId: string): object {
    const {room, member} = visit(people.caller(call), roomId);
    const token = call.header("authorization")?.slice("Bearer ".length);
    return {room: snapshot(room), member, token, inviteCode: room.inviteCode};
  }

  routes.get("/rooms", call => {
    const user = people.caller(call);
    const own = [...all.values()].filter(room => room.members.has(user.id));
    return {
      rooms: own
        .sort((one, other) => other.updatedAt.localeCompare(one.updatedAt))
        .map(room => ({
          id: room.id,
          name: room.name,
          role: room.members.get(user.id)?.role,
          updatedAt: room.updatedAt,
          private: !room.visible,
        })),
    };
  });
  routes.post("/rooms", async call => {
    const user = people.caller(call);
    const {name} = await call.body(z.strictObject({name: roomName, template: z.literal("blank")}));
    return bundle(call, create(user, name).id);
  });
  routes.get("/rooms/:room", (call, id) => snapshot(visit(people.caller(call), id).room));
  routes.patch("/rooms/:room", async (call, id) => {
    const {room, member} = visit(people.caller(call), id);
    const {name} = await call.body(z.strictObject({name: roomName}));
    if (member.role !== "owner") throw new Refusal(403, "Only the project’s owner can rename it.");
    room.name = name;
    changed(room);
    return {};
  });
  routes.post("/rooms/:room/open", async (call, id) => {
    await call.body(z.strictObject({}));
    return bundle(call, id);
  });

  return {
    all: () => [...all.values()],
    create,
    join,
    bundle,
    memberOf,
    snapshot,
    changed,
    channel,
    /** The caller's access to a project: 401, 404 or 403 when there is none. */
    enter: (call: Call, roomId: string) => visit(people.caller(call), roomId),
    visit,
    /** Adds fields to every snapshot, for an area that keeps more about a project. */
    describe: (part: (room: Room) => object) => void parts.add(part),
    onChanged: (listener: (room: Room) => void) => void changeListeners.add(listener),
    /** Takes a member's access away; open windows lose their sockets. */
    remove(room: Room, userId: string): void {
      if (!room.members.delete(userId)) return;
      for (const listener of removalListeners) listener(room, userId);
    },
    onRemoved: (listener: (room: Room, userId: string) => void) => void removalListeners.add(listener),
  };
});
