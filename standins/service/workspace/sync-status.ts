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

/** The Git sync status of projects: that of a linked repository, or what other modules set with `update`. */
export const syncStatus = defineModule(core => {
  const projects = rooms(core);
  const byRoom = new WeakMap<Room, Partial<Observation>>();
  let observe: (room: Room) => Partial<Observation> = () => ({});
  const of = (room: Room): Observation => ({...UNLINKED, ...byRoom.get(room), ...observe(room)});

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
    update: (room: Room, changes: Partial<Observation>) =>
      void byRoom.set(room, {...byRoom.get(room), ...changes}),
    /** Sets how a project's repository is read, at every request. */
    observeWith(observer: typeof observe): void {
      observe = observer;
    },
  };
});
