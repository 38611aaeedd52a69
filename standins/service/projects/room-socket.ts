import type {Socket} from "socket.io";
import {z} from "zod";
import type {Member} from "#shared/service/records.ts";
import {accounts} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";
import {HttpError} from "../http/router.ts";
import {type Room, rooms} from "./rooms.ts";

interface Connection {
  readonly room: Room;
  readonly userId: string;
  readonly token: string;
}

const handshake = z.strictObject({roomId: z.string(), token: z.string(), repositoryVersion: z.literal(2)});

/** The room's Socket.IO connection: a snapshot on connect, then live events. */
export const roomSocket = defineModule(core => {
  const people = accounts(core);
  const projects = rooms(core);
  const connections = new WeakMap<Socket, Connection>();

  function admit(auth: unknown): Connection {
    const {data} = handshake.safeParse(auth);
    if (!data) throw new HttpError(400, "Update Lumora to open this project.");
    const user = people.byToken(data.token);
    if (!user) throw new HttpError(401, "Sign in to open this project.");
    return {room: projects.accessFor(user, data.roomId).room, userId: user.id, token: data.token};
  }

  const connected = () =>
    [...core.sockets.of("/").sockets.values()].flatMap(socket => {
      const connection = connections.get(socket);
      return connection ? [{socket, ...connection}] : [];
    });

  function sendPresence(room: Room): void {
    const here = new Set(connected().flatMap(entry => (entry.room === room ? [entry.userId] : [])));
    const members = [...here]
      .map(id => projects.memberOf(room, id))
      .filter((member): member is Member => !!member);
    core.sockets.to(projects.channel(room)).emit("presence", members);
  }

  core.sockets.use((socket, next) => {
    try {
      connections.set(socket, admit(socket.handshake.auth));
      next();
    } catch (error) {
      next(error instanceof HttpError ? error : new Error("The project could not be opened."));
    }
  });

  core.sockets.on("connection", async socket => {
    const connection = connections.get(socket);
    if (!connection) return;
    const {room} = connection;
    await socket.join(projects.channel(room));
    socket.emit("snapshot", projects.snapshot(room));
    sendPresence(room);
    socket.on("disconnect", () => sendPresence(room));
  });

  function closeWhere(matches: (connection: Connection) => boolean): void {
    for (const {socket, ...connection} of connected()) if (matches(connection)) socket.disconnect();
  }
  people.onTokenRevoked(token => closeWhere(connection => connection.token === token));
  people.onUserChanged(user => {
    for (const room of projects.all()) if (room.members.has(user.id)) sendPresence(room);
  });
  projects.onRemoved((room, userId) => closeWhere(entry => entry.room === room && entry.userId === userId));
});
