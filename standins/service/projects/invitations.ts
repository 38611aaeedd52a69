import {z} from "zod";
import {accounts} from "../accounts/accounts.ts";
import {defineArea} from "../core.ts";
import {Refusal} from "../http/router.ts";
import {rooms} from "./rooms.ts";

/** The link by which each project lets friends in. */
export const invitations = defineArea(core => {
  const people = accounts(core);
  const projects = rooms(core);

  function find(code: string) {
    const room = projects.all().find(candidate => candidate.inviteCode === code);
    if (!room) throw new Refusal(404, "This invitation is not valid. Ask for a new link.");
    return room;
  }

  core.routes.get("/invitations/:code", (_call, code) => {
    const room = find(code);
    const [hostId = ""] = [...room.members].find(([, {role}]) => role === "owner") ?? [];
    return {roomName: room.name, hostName: people.byId(hostId)?.name ?? ""};
  });

  core.routes.post("/join", async call => {
    const user = people.caller(call);
    const {inviteCode} = await call.body(z.strictObject({inviteCode: z.string()}));
    const room = find(inviteCode);
    projects.join(room, user, "editor");
    return projects.bundle(call, room.id);
  });
});
