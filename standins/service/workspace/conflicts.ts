import {z} from "zod";
import {defineArea} from "../core.ts";
import {Refusal} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";
import {collaboration} from "./collaboration.ts";

/** Two versions of a shared file, of which null is a deleted one. */
interface FileConflict {
  readonly id: string;
  readonly path: string;
  readonly authorName: string;
  readonly current: string | null;
  readonly incoming: string | null;
}

/** Changes that an agent made to files while people edited them: somebody chooses what stays. */
export const conflicts = defineArea(core => {
  const projects = rooms(core);
  const documents = collaboration(core);
  const byRoom = new Map<Room, readonly FileConflict[]>();
  const list = (room: Room) => byRoom.get(room) ?? [];
  projects.describe(room => ({conflicts: list(room)}));

  core.routes.post("/rooms/:room/conflicts/:conflict", async (call, id, conflictId) => {
    const {room} = projects.enter(call, id);
    const {resolution} = await call.body(
      z.strictObject({resolution: z.enum(["keep-current", "use-incoming"])}),
    );
    const conflict = list(room).find(candidate => candidate.id === conflictId);
    if (!conflict) throw new Refusal(404, "These changes were already reviewed.");
    byRoom.set(
      room,
      list(room).filter(other => other !== conflict),
    );
    if (resolution === "use-incoming") await documents.writeFile(room, conflict.path, conflict.incoming);
    projects.changed(room);
    return {};
  });

  return {
    /** Keeps an agent's version of a file beside the one that people see. */
    async report(room: Room, authorName: string, path: string, incoming: string | null): Promise<void> {
      const {[path]: current = null} = await documents.readFiles(room);
      byRoom.set(room, [...list(room), {id: core.id("conflict"), path, authorName, current, incoming}]);
      projects.changed(room);
    },
  };
});
