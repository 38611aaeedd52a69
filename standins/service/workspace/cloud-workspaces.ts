/*
 * Serves one simulated cloud computer per member and room, kept in memory as a state machine with
 * no background work. A request puts the computer into a passing state such as "starting", and the
 * first access after the transition time settles it into the state that follows. The routes
 * therefore reach it through `computerOf`, so that the state they check is current. After
 * creation, changes go through `change`, which raises the revision that a client must quote in its
 * next action. The files are captured once, at creation, and are what the export packs.
 */
import {z} from "zod";
import {defineModule} from "../core.ts";
import {createIdempotencyCache} from "../http/idempotency.ts";
import {HttpError} from "../http/router.ts";
import {type RoomAccess, rooms} from "../projects/rooms.ts";
import {collaboration} from "./collaboration.ts";
import {exportArchive} from "./export-archive.ts";
import {type RepositoryFile, repositories, repositoryFile} from "./repositories.ts";

const IDLE_MINUTES = 30;
const MINUTE_MS = 60_000;
const DAY_MS = 86_400_000;
/** How long a transition takes at an `agentPace` of 1. */
const TRANSITION_MS = 2500;
const RETENTION = {
  heldCheckpoints: 0,
  checkpointLimit: 5,
  pendingCleanup: 0,
  suspendedExpiryDays: 14,
  retainCheckpoints: 3,
};

type State = "starting" | "ready" | "saving" | "suspended" | "deleting" | "recovery-required" | "deleted";

interface Workspace {
  readonly id: string;
  readonly revision: number;
  readonly state: State;
  readonly projectRevision: number;
  readonly lastSavedAt: string | null;
  readonly expiresAt: string | null;
  readonly error?: string;
  readonly canRetry: boolean;
  readonly retention: typeof RETENTION;
}

/**
 * `workspace` is replaced as a whole on each change, and `changedAt` is the moment from which a
 * transition's time is counted. `files` stays as it was at creation, so later project edits do not
 * reach the export.
 */
interface Computer {
  workspace: Workspace;
  changedAt: number;
  readonly files: readonly RepositoryFile[];
}

const action = z.enum(["start", "suspend", "retry", "delete"]);
/**
 * Maps each action to the states that accept it and the passing state it enters. No passing state
 * appears in a `from` list, so an action sent during a transition is refused. For example,
 * "suspend" takes "ready" to "saving", and `computerOf` later makes that "suspended".
 */
const TRANSITIONS: Readonly<Record<z.infer<typeof action>, {from: readonly State[]; to: State}>> = {
  start: {from: ["suspended"], to: "starting"},
  suspend: {from: ["ready"], to: "saving"},
  retry: {from: ["recovery-required"], to: "starting"},
  delete: {from: ["ready", "suspended"], to: "deleting"},
};

/** Each member's private cloud computer: only its states, and an export of the files it started from. */
export const cloudWorkspaces = defineModule(core => {
  const {routes} = core;
  const projects = rooms(core);
  const computers = new Map<string, Computer>();
  const once = createIdempotencyCache<Workspace>();
  // With both ids in the key, each member has a separate computer in each room.
  const keyOf = ({room, user}: RoomAccess) => `${room.id} ${user.id}`;
  const fromNow = (ms: number) => new Date(core.now() + ms).toISOString();

  function change(computer: Computer, changes: Partial<Workspace>): Workspace {
    const revision = computer.workspace.revision + 1;
    // The spread order matters. The three resets clear what belonged to the old state unless
    // `changes` sets it again, and `revision` comes last so that `changes` cannot override it. A
    // crash at revision 4 gives revision 5 with an error, and the retry gives revision 6 with the
    // error cleared.
    computer.workspace = {
      ...computer.workspace,
      expiresAt: null,
      error: undefined,
      canRetry: false,
      ...changes,
      revision,
    };
    // Restarts the transition clock, which `computerOf` compares with the current time.
    computer.changedAt = core.now();
    return computer.workspace;
  }

  /** Finishes a transition whose time is up. Doing it on access needs no timers. */
  function computerOf(access: RoomAccess): Computer | undefined {
    const computer = computers.get(keyOf(access));
    // With an `agentPace` of 2, a passing state lasts 5000 ms. Until then the computer is returned
    // as it is.
    if (!computer || core.now() - computer.changedAt < TRANSITION_MS * core.settings.agentPace)
      return computer;
    // The state is read once, before any change, so one call settles at most one transition.
    // States without a branch below, such as "ready", stay as they are.
    const {state, retention} = computer.workspace;
    if (state === "starting")
      change(computer, {state: "ready", expiresAt: fromNow(IDLE_MINUTES * MINUTE_MS)});
    if (state === "deleting") change(computer, {state: "deleted", lastSavedAt: null, retention: RETENTION});
    // Each finished save adds one held checkpoint, up to `retainCheckpoints`: the count goes 0, 1,
    // 2, 3 and then stays at 3.
    if (state === "saving")
      change(computer, {
        state: "suspended",
        lastSavedAt: fromNow(0),
        expiresAt: fromNow(retention.suspendedExpiryDays * DAY_MS),
        retention: {
          ...retention,
          heldCheckpoints: Math.min(retention.heldCheckpoints + 1, retention.retainCheckpoints),
        },
      });
    return computer;
  }

  function find(access: RoomAccess, workspaceId: string): Computer {
    const computer = computerOf(access);
    // A member without a computer and an id that does not match get the same answer. The id of an
    // earlier computer stops working once a new one has replaced it.
    if (computer?.workspace.id !== workspaceId) throw new HttpError(404, "This workspace does not exist.");
    return computer;
  }

  routes.get("/rooms/:room/cloud-workspace", (ctx, id) => {
    const workspace = computerOf(projects.authorize(ctx, id))?.workspace;
    // The reason also decides whether the export is enabled, so the two cannot disagree. A member
    // without a computer gets the reason too.
    const reason = workspace?.state === "ready" ? undefined : "Restore the workspace to download its files.";
    return {
      enabled: true,
      workspace,
      retention: RETENTION,
      idleMinutes: IDLE_MINUTES,
      export: {enabled: !reason, reason},
    };
  });

  routes.post("/rooms/:room/cloud-workspace", async (ctx, id) => {
    const access = projects.authorize(ctx, id);
    const {room} = access;
    const request = await ctx.body(z.strictObject({requestId: z.uuid(), expectedProjectRevision: z.int()}));
    // A repository's files take precedence over the shared document. They are read before `once`
    // because its callback is synchronous: with no await between the checks and `computers.set`,
    // no other request can slip in between.
    const files =
      repositories(core).of(room)?.files ??
      Object.entries(await collaboration(core).readFiles(room)).map(([path, text]) =>
        repositoryFile(path, text),
      );
    return once(`${keyOf(access)} ${request.requestId}`, request, () => {
      if (request.expectedProjectRevision !== room.revision)
        throw new HttpError(409, "The project changed. Try again to start from its latest files.");
      // Having no computer counts as "deleted", so the first creation and one after a finished
      // deletion take the same path. A computer that is still "deleting" blocks a new one.
      if ((computerOf(access)?.workspace.state ?? "deleted") !== "deleted")
        throw new HttpError(409, "You already have a cloud workspace for this project.");
      const workspace: Workspace = {
        id: core.uuid(),
        revision: 1,
        state: "starting",
        projectRevision: room.revision,
        lastSavedAt: null,
        expiresAt: null,
        canRetry: false,
        retention: RETENTION,
      };
      computers.set(keyOf(access), {workspace, changedAt: core.now(), files});
      return workspace;
    });
  });

  routes.post("/rooms/:room/cloud-workspace/:workspace/actions", async (ctx, id, workspaceId) => {
    const access = projects.authorize(ctx, id);
    const request = await ctx.body(z.strictObject({requestId: z.uuid(), expectedRevision: z.int(), action}));
    return once(`${keyOf(access)} ${request.requestId}`, request, () => {
      // Settling a transition here can itself raise the revision. A computer is created as
      // "starting" at revision 1 and becomes "ready" at revision 2, so a "suspend" that still
      // quotes 1 is refused.
      const computer = find(access, workspaceId);
      const {from, to} = TRANSITIONS[request.action];
      if (
        request.expectedRevision !== computer.workspace.revision ||
        !from.includes(computer.workspace.state)
      )
        throw new HttpError(409, "Your workspace changed. Check its state and try again.");
      return change(computer, {state: to});
    });
  });

  routes.get("/rooms/:room/cloud-workspace/:workspace/export", async (ctx, id, workspaceId) => {
    const access = projects.authorize(ctx, id);
    const {workspace, files} = find(access, workspaceId);
    if (workspace.state !== "ready")
      throw new HttpError(409, "The computer must be running to download its files.");
    const archive = await exportArchive(files);
    // The `filename*` form carries percent-encoded UTF-8, so a room named "Über" is sent as
    // `%C3%9Cber.tar.gz`.
    const disposition = `attachment; filename*=UTF-8''${encodeURIComponent(access.room.name)}.tar.gz`;
    ctx.response
      .writeHead(200, {"Content-Type": "application/gzip", "Content-Disposition": disposition})
      .end(archive);
  });

  return {
    /** Simulates a computer that was lost and can be recovered. */
    crash(access: RoomAccess, error: string): void {
      // A transition whose time is up is finished first, so a completed save still counts before
      // the computer is marked as lost.
      const computer = computerOf(access);
      if (computer) change(computer, {state: "recovery-required", error, canRetry: true});
    },
  };
});
