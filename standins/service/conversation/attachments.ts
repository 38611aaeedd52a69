/*
 * Stores message attachments in memory and serves them to the members of their room. A client
 * uploads a file under an id of its own choosing, then names that id in a message, at which point
 * `attach` resolves it and marks the file as sent. Until then the file can be deleted. The routes
 * and `attach` share one map and look files up through `find`, which ties each file to its room.
 */
import {z} from "zod";
import {defineModule} from "../core.ts";
import {HttpError} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";

export interface Attachment {
  readonly id: string;
  readonly name: string;
  readonly size: number;
  readonly mimeType: string;
  /**
   * Present only when a preview was uploaded, and otherwise left out rather than set to `false`.
   */
  readonly preview?: true;
}

interface StoredFile {
  readonly room: Room;
  readonly attachment: Attachment;
  readonly bytes: Buffer;
  readonly preview: Buffer | undefined;
  /** A message refers to it. */
  isSent?: boolean;
}

/**
 * Both limits apply to the decoded bytes, not to the longer base64 text. Three files of 9 MiB each
 * pass the first limit, but their 27 MiB exceed the second.
 */
const MAX_BYTES = 10 * 1024 * 1024;
const MAX_MESSAGE_BYTES = 25 * 1024 * 1024;
const JPEG_PREFIX = "data:image/jpeg;base64,";

/** Upload, download and deletion of message attachments. */
export const attachments = defineModule(core => {
  const {routes} = core;
  const projects = rooms(core);
  // Keyed by id across all rooms, and gone when the process ends.
  const files = new Map<string, StoredFile>();

  function find(room: Room, id: string): StoredFile {
    const file = files.get(id);
    // A file of another room gets the same 404 as an unknown id, so the reply does not reveal that
    // it exists. Rooms are compared by identity, so callers must pass the shared `Room` object and
    // not a copy.
    if (file?.room !== room) throw new HttpError(404, "This file no longer exists.");
    return file;
  }

  routes.post("/rooms/:room/attachments", async (ctx, roomId) => {
    const {room} = projects.authorize(ctx, roomId);
    const {id, name, mimeType, data, preview} = await ctx.body(
      z.strictObject({
        id: z.uuid(),
        name: z.string().min(1).max(255),
        mimeType: z.string().min(1),
        data: z.base64(),
        preview: z.string().startsWith(JPEG_PREFIX).max(350_000).optional(),
      }),
    );
    // A repeated upload returns the first attachment and ignores the new data, which lets a client
    // retry after a lost response. If the id is taken in another room, `find` throws. There is no
    // `await` between this lookup and `files.set`, so two uploads with one id cannot both be
    // stored.
    const existing = files.get(id);
    if (existing) return find(room, id).attachment;
    const bytes = Buffer.from(data, "base64");
    // An empty string passes the schema as base64, so emptiness is checked here.
    if (bytes.length === 0 || bytes.length > MAX_BYTES)
      throw new HttpError(413, "Choose non-empty files up to 10 MB each.");
    const attachment: Attachment = {id, name, size: bytes.length, mimeType, ...(preview && {preview: true})};
    const previewBytes =
      preview === undefined ? undefined : Buffer.from(preview.slice(JPEG_PREFIX.length), "base64");
    files.set(id, {room, attachment, bytes, preview: previewBytes});
    return attachment;
  });

  routes.get("/rooms/:room/attachments/:file", (ctx, roomId, id) => {
    const {attachment, bytes, preview} = find(projects.authorize(ctx, roomId).room, id);
    // Any value other than `1` selects the full file.
    const content = ctx.query.get("preview") === "1" ? preview : bytes;
    if (!content) throw new HttpError(404, "This file has no preview.");
    // The uploaded type is not echoed. The original goes out as generic bytes to be saved, under a
    // percent-encoded name that allows letters outside ASCII: `é` becomes `%C3%A9`.
    ctx.response.writeHead(200, {
      "Content-Type": content === preview ? "image/jpeg" : "application/octet-stream",
      "Content-Disposition": `attachment; filename*=UTF-8''${encodeURIComponent(attachment.name)}`,
    });
    ctx.response.end(content);
  });

  routes.delete("/rooms/:room/attachments/:file", (ctx, roomId, id) => {
    if (find(projects.authorize(ctx, roomId).room, id).isSent)
      throw new HttpError(409, "This file belongs to a message.");
    files.delete(id);
    return {};
  });

  return {
    /** Resolves a message's attachment ids. From then on the files cannot be deleted. */
    attach(room: Room, ids: readonly string[]): Attachment[] {
      // Throws on the first id that is unknown or belongs to another room. An id listed twice
      // counts twice towards the total.
      const attached = ids.map(id => find(room, id));
      if (attached.reduce((total, {bytes}) => total + bytes.length, 0) > MAX_MESSAGE_BYTES)
        throw new HttpError(413, "Keep attachments under 25 MB per message.");
      // Marks the files only after both checks, so a rejected message leaves them deletable.
      for (const file of attached) file.isSent = true;
      return attached.map(({attachment}) => attachment);
    },
  };
});
