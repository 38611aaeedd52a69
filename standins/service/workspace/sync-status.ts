import {defineModule} from "../core.ts";
import {HttpError} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";

interface Participant {
  readonly id: string;
  readonly kind: "local" | "hosted";
  readonly tool: "claude-code" | "codex" | "opencode" | "pi";
  readonly branch: string;
  readonly lastActivityAt: number;
  readonly state: "working" | "checks-failed";
  readonly commit: string | null;
  readonly ahead: number | null;
  readonly behind: number | null;
}

interface Observation {
  /** Null until the project is linked to GitHub. */
  readonly repository: {readonly id: number; readonly owner: string; readonly name: string} | null;
  readonly main: {readonly ref: string; readonly commit: string} | null;
  readonly participants: readonly Participant[];
  readonly conversion: {
    readonly state: "none" | "pending" | "complete";
    readonly branch: string | null;
    readonly commit: string | null;
  };
}

const UNLINKED: Observation = {
  repository: null,
  main: null,
  participants: [],
  conversion: {state: "none", branch: null, commit: null},
};

/** The Git sync status of projects. Nothing is observed: other modules and tests set it with `update`. */
export const syncStatus = defineModule(core => {
  const projects = rooms(core);
  const byRoom = new WeakMap<Room, Observation>();
  const of = (room: Room) => byRoom.get(room) ?? UNLINKED;

  core.routes.get("/tobble/projects/:room/sync", (ctx, id) => {
    const observation = of(projects.authorize(ctx, id).room);
    if (ctx.query.get("baseline") !== "default") throw new HttpError(400, "The baseline is not supported.");
    const linked = observation.repository !== null;
    return {
      ...observation,
      available: true,
      linked,
      checkedAt: linked ? core.now() : null,
      capabilities: {sync: true, participants: true, convert: !linked},
    };
  });

  return {
    of,
    update: (room: Room, changes: Partial<Observation>) => void byRoom.set(room, {...of(room), ...changes}),
  };
});
