import {z} from "zod";
import {defineArea} from "../core.ts";
import {Refusal} from "../http/router.ts";
import {rooms} from "../projects/rooms.ts";
import {collaboration} from "./collaboration.ts";

const filePath = z
  .string()
  .max(200)
  .refine(path => path.split("/").every(part => part.trim() !== "" && part !== "." && part !== ".."));

/** New shared files; their text is edited in the collaboration document. */
export const files = defineArea(core => {
  const projects = rooms(core);
  const documents = collaboration(core);

  core.routes.post("/rooms/:room/files", async (call, id) => {
    const {room} = projects.enter(call, id);
    const {path, content} = await call.body(z.strictObject({path: filePath, content: z.string()}));
    if (path in (await documents.readFiles(room)))
      throw new Refusal(409, "A file with this name already exists.");
    await documents.writeFile(room, path, content);
    return {};
  });
});
