import {z} from "zod";
import {defineModule} from "../core.ts";
import {HttpError} from "../http/router.ts";
import {rooms} from "./rooms.ts";

/** Whether a project is listed in the party of its owner's friends. */
export const visibility = defineModule(core => {
  const projects = rooms(core);

  core.routes.get("/party/projects/:room/visibility", (ctx, id) => ({
    visible: projects.authorize(ctx, id).room.visible,
  }));

  core.routes.post("/party/projects/:room/visibility", async (ctx, id) => {
    const {room, member} = projects.authorize(ctx, id);
    if (member.role !== "owner") throw new HttpError(403, "Only the project’s owner can change this.");
    const {visible} = await ctx.body(z.strictObject({visible: z.boolean()}));
    room.visible = visible;
    core.sockets.to(projects.channel(room)).emit("project:visibility", {visible});
    projects.notifyChanged(room);
    return {};
  });
});
