import {z} from "zod";
import {defineModule} from "../core.ts";
import {HttpError} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";

const VALUE_MAX_BYTES = 4096;

const valueSchema = z
  .string()
  .min(1)
  .refine(
    value => value === value.trim() && !value.includes("\0") && Buffer.byteLength(value) <= VALUE_MAX_BYTES,
  );

interface Secret {
  readonly name: string;
  readonly updatedBy: {readonly name: string};
  readonly updatedAt: string;
  readonly lastUsedAt?: string;
  readonly unreadable?: boolean;
}

/** Project secrets. They are write-only, and nothing here uses them, so values are validated and dropped. */
export const secrets = defineModule(core => {
  const {routes} = core;
  const projects = rooms(core);
  const byRoom = new Map<Room, Map<string, Secret>>();

  function put(room: Room, secret: Secret): Secret {
    byRoom.set(room, (byRoom.get(room) ?? new Map()).set(secret.name, secret));
    return secret;
  }

  routes.get("/rooms/:room/secrets", (ctx, id) => ({
    secrets: [...(byRoom.get(projects.authorize(ctx, id).room)?.values() ?? [])],
  }));

  routes.put("/rooms/:room/secrets/:name", async (ctx, id, name) => {
    const {room, user} = projects.authorize(ctx, id);
    await ctx.body(z.strictObject({value: valueSchema}));
    if (!/^[A-Z][A-Z0-9_]{0,63}$/.test(name)) throw new HttpError(400, "This is not a valid secret name.");
    return put(room, {name, updatedBy: {name: user.name}, updatedAt: new Date(core.now()).toISOString()});
  });

  routes.delete("/rooms/:room/secrets/:name", (ctx, id, name) => {
    if (!byRoom.get(projects.authorize(ctx, id).room)?.delete(name))
      throw new HttpError(404, "This secret does not exist.");
  });

  return {put};
});
