/*
 * Keeps open conflicts per room in memory and adds them to the room's snapshot. `report` stores an
 * agent's version beside the current text, and a member's choice removes the entry. Only
 * "use-incoming" touches the shared document.
 */
import {z} from "zod";
import {defineModule} from "../core.ts";
import {HttpError} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";
import {collaboration} from "./collaboration.ts";

/** `null` contents mean that the file is deleted in that version. */
interface FileConflict {
  readonly id: string;
  readonly path: string;
  readonly authorName: string;
  /**
   * The text at the time of the report. Later edits to the file do not update it.
   */
  readonly current: string | null;
  readonly incoming: string | null;
}

/** Conflicts between an agent's write and concurrent edits, resolved by a member. */
export const conflicts = defineModule(core => {
  const projects = rooms(core);
  const documents = collaboration(core);
  const byRoom = new Map<Room, readonly FileConflict[]>();
  const list = (room: Room) => byRoom.get(room) ?? [];
  projects.extendSnapshot(room => ({conflicts: list(room)}));

  core.routes.post("/rooms/:room/conflicts/:conflict", async (ctx, id, conflictId) => {
    const {room} = projects.authorize(ctx, id);
    const {resolution} = await ctx.body(
      z.strictObject({resolution: z.enum(["keep-current", "use-incoming"])}),
    );
    const conflict = list(room).find(candidate => candidate.id === conflictId);
    if (!conflict) throw new HttpError(404, "These changes were already reviewed.");
    // The conflict is removed before the awaited write, so a second request for it gets a 404
    // instead of applying the change twice.
    byRoom.set(
      room,
      list(room).filter(other => other !== conflict),
    );
    // An `incoming` of null deletes the file. "keep-current" needs no write because the file was
    // left alone.
    if (resolution === "use-incoming") await documents.writeFile(room, conflict.path, conflict.incoming);
    projects.notifyChanged(room);
    return {};
  });

  return {
    /** Records the agent's version as a conflict without changing the file. */
    async report(room: Room, authorName: string, path: string, incoming: string | null): Promise<void> {
      const {[path]: current = null} = await documents.readFiles(room);
      // The list is read after the await, so conflicts added in the meantime are kept.
      byRoom.set(room, [...list(room), {id: core.id("conflict"), path, authorName, current, incoming}]);
      projects.notifyChanged(room);
    },
  };
});
