import {z} from "zod";
import {defineArea} from "../core.ts";
import {Refusal} from "../http/router.ts";
import {rooms} from "./rooms.ts";

/** Whether a project shows in the party of its members' friends. */
export const visibility = defineArea(core => {
  const projects = rooms(core);

  core.routes.get("/party/projects/:room/visibility", (call, id) => ({
    visible: projects.enter(call, id).room.visible,
  }));

  core.routes.post("/party/projects/:room/visibility", async (call, id) => {
    const {room, member} = projects.enter(call, id);
    if (member.role !== "owner") throw new Refusal(403, "Only the project’s owner can change this.");
    const {visible} = await call.body(z.strictObject({visible: z.boolean()}));
    room.visible = visible;
    core.sockets.to(projects.channel(room)).emit("project:visibility", {visible});
    projects.changed(room);
    return {};
  });
});
