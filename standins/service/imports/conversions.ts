/*
 * Serves one route that pushes an imported project's commit to a fixed branch of a GitHub
 * repository and shows the progress in the room's sync status. Room access, GitHub session,
 * baseline, repository name, upload and earlier attempts are checked before anything changes. Then
 * the order matters: link the repository, remember the attempt, show a pending state, push, and
 * show the complete state.
 */
import {z} from "zod";
import {defineModule} from "../core.ts";
import {githubAuthorization} from "../github/authorization.ts";
import {githubRepositories} from "../github/repositories.ts";
import {HttpError} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";
import {uploads} from "../uploads/uploads.ts";
import {git, repositoryFolder} from "../uploads/verification.ts";
import {syncStatus} from "../workspace/sync-status.ts";

const BRANCH = "refs/heads/tobble/imported-work";

const requestSchema = z.strictObject({
  attemptId: z.string().regex(/^[\w-]{1,128}$/),
  repositoryId: z.int().positive(),
  repositoryOwner: z.string(),
  repositoryName: z.string(),
  resume: z.literal(true).optional(),
});

/** Converts an imported project to GitHub sync: pushes the imported work to a branch and links the repository. */
export const conversions = defineModule(core => {
  const projects = rooms(core);
  const hosted = githubRepositories(core);
  const sync = syncStatus(core);
  const attempts = new WeakMap<Room, string>();

  core.routes.post("/tobble/projects/:room/convert", async (ctx, roomId) => {
    const {room} = projects.authorize(ctx, roomId);
    const {user} = githubAuthorization(core).connectedSession(ctx);
    if (ctx.query.get("baseline") !== "default") throw new HttpError(400, "The baseline is not supported.");
    const {attemptId, repositoryId, repositoryOwner, repositoryName} = await ctx.body(requestSchema);
    const repository = hosted.byId(user, repositoryId);
    const {id, owner, name} = repository;
    // The id finds the repository, while owner and name state what the client believed it was, so
    // a rename since then stops the push.
    if (owner !== repositoryOwner || name !== repositoryName)
      throw new HttpError(409, "The repository was renamed.");
    const upload = uploads(core)
      .sessions()
      .find(({project}) => project?.roomId === room.id);
    if (!upload?.project) throw new HttpError(409, "This project was not imported.");
    // Attempt "a1" for repository 7 gives "a1 7". The same pair may come again, and another pair
    // for this room gets a 409.
    const attempt = `${attemptId} ${id}`;
    if ((attempts.get(room) ?? attempt) !== attempt)
      throw new HttpError(409, "Another conversion has begun.");

    // Nothing is awaited between the attempt check and its recording, so two concurrent requests
    // with different attempts cannot both pass.
    hosted.link(repository, room.id);
    attempts.set(room, attempt);
    sync.update(room, {conversion: {state: "pending", branch: null, commit: null}});
    const commit = upload.project.workingCommit;
    await git(repositoryFolder(upload), "push", "--quiet", repository.path, `${commit}:${BRANCH}`);
    const conversion = {state: "complete", branch: BRANCH, commit} as const;
    sync.update(room, {conversion});
    return {conversion};
  });

  return {};
});
