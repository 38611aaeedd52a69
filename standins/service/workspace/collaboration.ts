import type {IncomingMessage} from "node:http";
import type {Duplex} from "node:stream";
import {type Document, Hocuspocus} from "@hocuspocus/server";
import {WebSocketServer} from "ws";
import * as Y from "yjs";
import {accounts} from "../accounts/accounts.ts";
import {defineArea} from "../core.ts";
import {type Room, rooms} from "../projects/rooms.ts";

interface Participant {
  readonly userId: string;
  readonly token: string;
}

/** The shared documents: one for each project, with its files and who is where. */
export const collaboration = defineArea(core => {
  const people = accounts(core);
  const projects = rooms(core);
  const upgrades = new WebSocketServer({noServer: true});
  const documents = new Map<string, Promise<Document>>();
  let answering = true;

  const server = new Hocuspocus<Participant>({
    quiet: true,
    async onAuthenticate({documentName, token, requestParameters}) {
      const user = people.byToken(token);
      const room = projects.all().find(candidate => documentName === `room:${candidate.id}`);
      if (requestParameters.get("repositoryVersion") !== "2" || !user || !room?.members.has(user.id))
        throw new Error();
      await documentOf(room);
      return {userId: user.id, token};
    },
  });

  /** The project's document, which stays in memory whoever comes and goes. */
  function documentOf(room: Room): Promise<Document> {
    const held = documents.get(room.id) ?? load(`room:${room.id}`);
    documents.set(room.id, held);
    return held;
  }

  async function load(name: string): Promise<Document> {
    const {document} = await server.openDirectConnection(name);
    if (!document) throw new Error("The shared document could not be opened.");
    // Its clean-up of old presence must not keep the process of a stopped service alive.
    document.awareness._checkInterval.unref();
    return document;
  }

  function closeWhere(fits: (participant: Participant, roomId: string) => boolean): void {
    for (const [roomId, document] of documents)
      void document.then(open => {
        for (const connection of open.getConnections())
          if (fits(connection.context, roomId)) connection.close({code: 4403, reason: "Access ended"});
      });
  }
  people.onTokenEnded(token => closeWhere(participant => participant.token === token));
  projects.onRemoved((room, userId) =>
    closeWhere((participant, roomId) => participant.userId === userId && roomId === room.id),
  );

  return {
    documentOf,

    /** Takes over a request for a WebSocket. */
    connect(request: IncomingMessage, socket: Duplex, head: Buffer): void {
      upgrades.handleUpgrade(request, socket, head, client => {
        if (!answering) return;
        const connection = server.handleConnection(
          client,
          new Request(new URL(request.url ?? "/", core.address())),
        );
        client.on("message", data => {
          if (data instanceof Buffer) connection.handleMessage(data);
        });
        client.on("pong", () => connection.touch());
        client.on("close", (code, reason) => connection.handleClose({code, reason: reason.toString()}));
      });
    },

    /** With false, new connections open but are never answered. */
    setAnswering(value: boolean): void {
      answering = value;
    },

    /** Null deletes the file. */
    async writeFile(room: Room, path: string, content: string | null): Promise<void> {
      const files = (await documentOf(room)).getMap("files");
      if (content === null) files.delete(path);
      else files.set(path, new Y.Text(content));
    },

    /** Path → text of the project's shared files. */
    async readFiles(room: Room): Promise<Record<string, string>> {
      const files = (await documentOf(room)).getMap("files");
      return Object.fromEntries(
        [...files].flatMap(([path, text]) => (text instanceof Y.Text ? [[path, text.toString()]] : [])),
      );
    },
  };
});
