/*
 * Adds a route that creates a text file in a room's shared document, after checking its path and
 * that the name is free.
 */
import {z} from "zod";
import {defineModule} from "../core.ts";
import {HttpError} from "../http/router.ts";
import {rooms} from "../projects/rooms.ts";
import {collaboration} from "./collaboration.ts";

/**
 * Splitting on "/" also catches misplaced slashes, because they leave an empty part: "/a", "a//b"
 * and "a/" all fail, as does "../a".
 */
const filePath = z
  .string()
  .max(200)
  .refine(
    path => path.split("/").every(part => part.trim() !== "" && part !== "." && part !== ".."),
    "Use a path inside the project, such as src/app.js.",
  );

/** Creates shared files. Edits go through the collaboration document. */
export const files = defineModule(core => {
  const projects = rooms(core);
  const documents = collaboration(core);

  core.routes.post("/rooms/:room/files", async (ctx, id) => {
    const {room} = projects.authorize(ctx, id);
    const {path, content} = await ctx.body(z.strictObject({path: filePath, content: z.string()}));
    // `writeFile` would edit an existing text to match the new content, so a taken name has to be
    // refused here.
    if (path in (await documents.readFiles(room)))
      throw new HttpError(409, "A file with this name already exists.");
    await documents.writeFile(room, path, content);
    return {};
  });
});
