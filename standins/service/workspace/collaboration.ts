/*
 * Keeps each room's shared files in one Yjs document and serves it to members over WebSocket. An
 * upgraded socket is handed to Hocuspocus, which admits it by account token, room membership and a
 * version parameter before it syncs. Server-side reads and writes use the same document, so
 * connected members receive those writes as ordinary edits. When a token is revoked or a member is
 * removed, the matching open connections are closed.
 */
import type {IncomingMessage} from "node:http";
import type {Duplex} from "node:stream";
import {type Document, Hocuspocus} from "@hocuspocus/server";
import {WebSocketServer} from "ws";
import * as Y from "yjs";
import {diffTexts} from "#shared/text/text-diff.ts";
import {accounts} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";
import {type Room, rooms} from "../projects/rooms.ts";

/**
 * Returned by `onAuthenticate` and kept as the connection's context, by which `closeWhere` later
 * recognizes it.
 */
interface Participant {
  readonly userId: string;
  readonly token: string;
}

/** The Hocuspocus server: one Yjs document per room, with its files and awareness. */
export const collaboration = defineModule(core => {
  const people = accounts(core);
  const projects = rooms(core);
  const upgrades = new WebSocketServer({noServer: true});
  // Holds promises rather than documents, so callers that arrive during a load share it instead of
  // starting a second one.
  const documents = new Map<string, Promise<Document>>();
  let responsive = true;

  const server = new Hocuspocus<Participant>({
    quiet: true,
    async onAuthenticate({documentName, token, requestParameters}) {
      const user = people.byToken(token);
      const room = projects.all().find(candidate => documentName === `room:${candidate.id}`);
      if (requestParameters.get("repositoryVersion") !== "2" || !user || !room?.members.has(user.id))
        throw new Error();
      // `closeWhere` searches only the rooms in `documents`, so the room must be entered there
      // before the connection is admitted.
      await documentOf(room);
      return {userId: user.id, token};
    },
  });

  /** The document stays loaded even when no client is connected. */
  function documentOf(room: Room): Promise<Document> {
    const existing = documents.get(room.id) ?? load(`room:${room.id}`);
    documents.set(room.id, existing);
    return existing;
  }

  async function load(name: string): Promise<Document> {
    // This direct connection is not closed again, which is what keeps the document in memory.
    const {document} = await server.openDirectConnection(name);
    if (!document) throw new Error("The shared document could not be opened.");
    // The awareness timer must not keep the process alive after the service stops.
    document.awareness._checkInterval.unref();
    return document;
  }

  function closeWhere(matches: (participant: Participant, roomId: string) => boolean): void {
    for (const [roomId, document] of documents)
      void document.then(open => {
        for (const connection of open.getConnections())
          if (matches(connection.context, roomId)) connection.close({code: 4403, reason: "Access ended"});
      });
  }
  // Revoking a token closes its connections in every room but leaves the same user's other tokens
  // connected. Removing a member does the reverse: it closes that user's connections under any
  // token, in that room only.
  people.onTokenRevoked(token => closeWhere(participant => participant.token === token));
  projects.onRemoved((room, userId) =>
    closeWhere((participant, roomId) => participant.userId === userId && roomId === room.id),
  );

  return {
    documentOf,

    /** Handles a WebSocket upgrade. */
    connect(request: IncomingMessage, socket: Duplex, head: Buffer): void {
      upgrades.handleUpgrade(request, socket, head, client => {
        // Returning here leaves the socket open with nothing listening to its messages. The flag
        // is read once per socket, so a later change affects new connections only.
        if (!responsive) return;
        // Hocuspocus takes a web `Request`, which needs a full URL, while `request.url` has only
        // the path and query. The query must survive because `onAuthenticate` reads
        // `repositoryVersion` from it.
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

    /** When false, new connections are accepted but get no response. */
    setResponsive(value: boolean): void {
      responsive = value;
    },

    /** Null deletes the file. An existing text is changed only where it differs, as members may be editing it. */
    async writeFile(room: Room, path: string, content: string | null): Promise<void> {
      const document = await documentOf(room);
      const files = document.getMap("files");
      const text = files.get(path);
      if (content === null) files.delete(path);
      else if (!(text instanceof Y.Text)) files.set(path, new Y.Text(content));
      else
        document.transact(() => {
          // Differences are applied from the last to the first so that the earlier offsets stay
          // valid. To turn "ab" into "xab!", the "!" goes in at 2 and then the "x" at 0; the other
          // way round, offset 2 would fall between "a" and "b". The transaction sends all of it as
          // one update.
          for (const {from, to, insert} of diffTexts(text.toString(), content).toReversed()) {
            text.delete(from, to - from);
            text.insert(from, insert);
          }
        });
    },

    /** Returns the text of each shared file by path. */
    async readFiles(room: Room): Promise<Record<string, string>> {
      const files = (await documentOf(room)).getMap("files");
      return Object.fromEntries(
        [...files].flatMap(([path, text]) => (text instanceof Y.Text ? [[path, text.toString()]] : [])),
      );
    },
  };
});
