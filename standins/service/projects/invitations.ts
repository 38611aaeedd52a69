import {z} from "zod";
import {accounts} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";
import {HttpError} from "../http/router.ts";
import {rooms} from "./rooms.ts";

/** Project invitation links. */
export const invitations = defineModule(core => {
  const people = accounts(core);
  const projects = rooms(core);

  function find(code: string) {
    const room = projects.all().find(candidate => candidate.inviteCode === code);
    if (!room) throw new HttpError(404, "This invitation is not valid. Ask for a new link.");
    return room;
  }

  core.routes.get("/invitations/:code", (_ctx, code) => {
    const room = find(code);
    const [hostId = ""] = [...room.members].find(([, {role}]) => role === "owner") ?? [];
    return {roomName: room.name, hostName: people.byId(hostId)?.name ?? ""};
  });

  core.routes.post("/join", async ctx => {
    const user = people.authenticate(ctx);
    const {inviteCode} = await ctx.body(z.strictObject({inviteCode: z.string()}));
    const room = find(inviteCode);
    projects.join(room, user, "editor");
    return projects.bundle(ctx, room.id);
  });
});
