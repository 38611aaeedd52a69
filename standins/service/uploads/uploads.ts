/*
 * Keeps the upload sessions of all users in memory and their parts in a temporary folder. A client
 * opens a session, puts the chunks in any order and asks for completion, which starts a
 * verification in the background. A copy that passes becomes a room with an attached repository,
 * and the client learns the outcome by asking for the state. The status of a session decides which
 * calls are allowed, and code that awaits must check it again afterwards.
 */
import {mkdirSync, mkdtempSync, writeFileSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {isDeepStrictEqual} from "node:util";
import {z} from "zod";
import {removePrivateFolder} from "#shared/files/plain-files.ts";
import {accounts, type User} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";
import {HttpError, type RequestContext} from "../http/router.ts";
import {rooms} from "../projects/rooms.ts";
import {repositories} from "../workspace/repositories.ts";
import {importCapabilities} from "./capabilities.ts";
import {
  type CreateUpload,
  createUploadSchema,
  partsOf,
  receiveChunk,
  type UploadSession,
} from "./upload-session.ts";
import {type VerifiedCopy, type Verifier, verifyCopy} from "./verification.ts";

/**
 * Counted per user, over sessions that are receiving or verifying.
 */
const MAX_OPEN_UPLOADS = 3;

/**
 * Sizes are in bytes, so a chunk has 5 × 1,048,576 = 5,242,880. The lifetime of 86,400 seconds is
 * one day.
 */
const DEFAULT_LIMITS = {
  chunkBytes: 5 * 1024 * 1024,
  maxConcurrentChunks: 2,
  maxProjectBytes: 8_000_000_000,
  maxTreeBytes: 8_000_000_000,
  maxFiles: 250_000,
  uploadTtlSeconds: 86_400,
};

/** Receives complete copies in chunks, verifies them, and turns each into a project with a repository. */
export const uploads = defineModule(core => {
  const {routes} = core;
  const people = accounts(core);
  const projects = rooms(core);
  const projectRepositories = repositories(core);
  const capabilities = importCapabilities(core);
  // A map keeps insertion order, which is why `sessions()` can promise the oldest first.
  const sessions = new Map<string, UploadSession>();
  /** Keyed by `requestKey`. An entry can outlive its session. */
  const byRequest = new Map<string, UploadSession>();
  // Holds only the verifications still running, since each removes itself when it settles.
  const verifications = new Set<Promise<void>>();
  let limits = DEFAULT_LIMITS;
  let verifier = verifyCopy;
  // The folder is created with the first upload, so a service without uploads leaves nothing on
  // disk.
  let storage: string | undefined;

  // The owner is part of the key so that equal ids from two users do not meet. Lower case makes
  // both spellings of a GUID count as the same request.
  const requestKey = (owner: User, {requestId}: CreateUpload) => `${owner.id} ${requestId.toLowerCase()}`;

  function setLimits(changes: Partial<typeof DEFAULT_LIMITS>): void {
    // A new object is built each time, so `DEFAULT_LIMITS` itself stays unchanged.
    limits = {...limits, ...changes};
    capabilities.offer("fullRepository", {version: 1, formats: ["git-history-v1"], ...limits});
  }

  function statusOf(session: UploadSession): UploadSession["status"] {
    // There is no timer: a session expires when its status is next asked for. Only receiving
    // sessions expire, so a verification may run past the deadline.
    if (session.status === "receiving" && core.now() > session.expiresAt) session.status = "expired";
    return session.status;
  }

  const isOpen = (session: UploadSession) => ["receiving", "verifying"].includes(statusOf(session));

  function authenticate(ctx: RequestContext): User {
    const user = people.authenticate(ctx);
    if (!ctx.header("accept")?.includes("application/vnd.lumora.repository-v2+json"))
      throw new HttpError(426, "Update Lumora to continue.", "CLIENT_UPGRADE");
    if (ctx.header("x-tobble-upload-protocol") !== "1")
      throw new HttpError(400, "This upload protocol is not supported.", "PROTOCOL");
    return user;
  }

  function find(ctx: RequestContext, uploadId: string): UploadSession {
    const user = authenticate(ctx);
    const session = sessions.get(uploadId);
    // Another user's upload gets the same answer as an unknown id. Owners are compared by
    // identity, so `people.authenticate` has to return the same object for the same account.
    if (session?.owner !== user) throw new HttpError(404, "This upload does not exist.");
    return session;
  }

  function findUnexpired(ctx: RequestContext, uploadId: string): UploadSession {
    const session = find(ctx, uploadId);
    if (statusOf(session) === "expired") throw new HttpError(410, "This upload has expired.");
    return session;
  }

  // The chunk indexes are sorted by number because chunks arrive in any order, and the default
  // sort would put 10 before 2. `bundle` and `withheld` appear only once there is a project.
  function stateOf(ctx: RequestContext, session: UploadSession): object {
    const {uploadId, request, chunkBytes, maxConcurrentChunks, project, error} = session;
    return {
      uploadId,
      requestId: request.requestId,
      status: statusOf(session),
      chunkBytes,
      maxConcurrentChunks,
      expiresAt: new Date(session.expiresAt).toISOString(),
      parts: session.parts.map(({name, bytes, sha256, chunks, stored}) => ({
        name,
        bytes,
        sha256,
        chunks,
        receivedChunks: [...stored.keys()].sort((a, b) => a - b),
      })),
      ...(project && {bundle: projects.bundle(ctx, project.roomId), withheld: project.withheld}),
      error,
    };
  }

  // Returns the answer instead of throwing, so that the client also receives the current state and
  // can go on from it.
  function conflict(ctx: RequestContext, session: UploadSession, code = "WRONG_STATE"): object {
    ctx.response.statusCode = 409;
    return {error: "This upload cannot do that now.", code, state: stateOf(ctx, session)};
  }

  // Both limits are checked before anything is created, so a refused request leaves no session,
  // folder or request key behind.
  function open(owner: User, request: CreateUpload): UploadSession {
    const {parts, summary} = request;
    if (
      parts.reduce((sum, part) => sum + part.bytes, 0) > limits.maxProjectBytes ||
      summary.treeBytes > limits.maxTreeBytes ||
      summary.fileCount > limits.maxFiles
    )
      throw new HttpError(413, "This project is too large for this server.", "TOO_LARGE");
    // `isOpen` also expires overdue sessions as it counts them. With three still open, the fourth
    // is refused.
    if (
      [...sessions.values()].filter(other => other.owner === owner && isOpen(other)).length >=
      MAX_OPEN_UPLOADS
    )
      throw new HttpError(429, "Finish your other uploads first.", "TOO_MANY_UPLOADS");

    const uploadId = core.id("up");
    storage ??= mkdtempSync(join(tmpdir(), "lumora-uploads-"));
    const folder = join(storage, uploadId);
    // The chunk size is copied from the limits, so a later `setLimits` does not move the offsets
    // of this session.
    const session: UploadSession = {
      uploadId,
      owner,
      request,
      chunkBytes: limits.chunkBytes,
      maxConcurrentChunks: limits.maxConcurrentChunks,
      expiresAt: core.now() + limits.uploadTtlSeconds * 1000,
      folder,
      parts: partsOf(request, folder, limits.chunkBytes),
      status: "receiving",
    };
    mkdirSync(folder);
    // The files start empty because chunks are written into existing files.
    for (const part of session.parts) writeFileSync(part.file, "");
    sessions.set(uploadId, session);
    byRequest.set(requestKey(owner, request), session);
    return session;
  }

  async function verify(session: UploadSession): Promise<void> {
    const outcome = await verifier(session);
    // The session may have been cancelled or lost meanwhile.
    if (session.status !== "verifying") return;
    if ("error" in outcome) {
      session.status = "failed";
      session.error = outcome.error;
    } else commit(session, outcome);
  }

  // Nothing is awaited between the status check in `verify` and the end of this method, so a
  // cancellation cannot fall in between.
  function commit(session: UploadSession, {workingCommit, files, withheld}: VerifiedCopy): void {
    const room = projects.create(session.owner, session.request.name);
    projectRepositories.attach(room, {
      reference: {
        kind: "git-history",
        repositoryId: core.id("repository"),
        revision: 1,
        workingCommit,
        fileCount: files.length,
        totalBytes: files.reduce((sum, file) => sum + file.bytes, 0),
      },
      files,
    });
    session.status = "committed";
    session.project = {roomId: room.id, workingCommit, withheld};
  }

  // Opening is idempotent: a repeat with the same request id gets the earlier session with status
  // 200 instead of a second one with 201.
  routes.post("/project-uploads", async ctx => {
    const owner = authenticate(ctx);
    const request = await ctx.body(createUploadSchema);
    const earlier = byRequest.get(requestKey(owner, request));
    if (!earlier) {
      ctx.response.statusCode = 201;
      return stateOf(ctx, open(owner, request));
    }
    // `isOpen` runs first and updates the status, so an overdue session counts as closed. Failed
    // and cancelled ones are closed too, and the client needs a new request id.
    if (!isOpen(earlier) && earlier.status !== "committed")
      throw new HttpError(409, "This request is closed.", "REQUEST_CLOSED");
    // Only the parts are compared. A repeat with another name or summary gets the earlier session
    // unchanged.
    if (!isDeepStrictEqual(earlier.request.parts, request.parts))
      throw new HttpError(409, "This request was made with other parts.", "IDEMPOTENCY_CONFLICT");
    return stateOf(ctx, earlier);
  });
  routes.get("/project-uploads/:upload", (ctx, id) => stateOf(ctx, find(ctx, id)));
  routes.delete("/project-uploads/:upload", (ctx, id) => {
    const session = find(ctx, id);
    if (session.status === "committed") return conflict(ctx, session);
    // A running verification is not interrupted, but `verify` sees the new status and drops the
    // outcome. The files stay until `deleteStorage`.
    session.status = "cancelled";
    return undefined;
  });
  routes.put("/project-uploads/:upload/parts/:name/chunks/:index", async (ctx, id, name, index) => {
    const session = findUnexpired(ctx, id);
    if (session.status !== "receiving") return conflict(ctx, session);
    await receiveChunk(ctx, session, name, index);
    return {};
  });
  routes.post("/project-uploads/:upload/complete", async (ctx, id) => {
    const session = findUnexpired(ctx, id);
    await ctx.body(z.strictObject({}));
    // A repeated call only reports the state. From here to the change to "verifying" nothing is
    // awaited, so two calls cannot both start a verification.
    if (session.status === "verifying" || session.status === "committed") return stateOf(ctx, session);
    if (session.status !== "receiving") return conflict(ctx, session);
    // Each index is stored at most once, so comparing sizes is enough: indexes 0 and 2 of 3 chunks
    // give 2 < 3, and the upload is incomplete.
    if (session.parts.some(part => part.stored.size < part.chunks))
      return conflict(ctx, session, "PARTS_INCOMPLETE");
    session.status = "verifying";
    // The callback may name `verification` because `finally` runs it later, after the assignment.
    const verification = verify(session).finally(() => verifications.delete(verification));
    verifications.add(verification);
    ctx.response.statusCode = 202;
    return stateOf(ctx, session);
  });

  // Advertises the defaults. Until the first call the capability is not offered.
  setLimits({});
  // Covers the verifications running at the time of the call, not those started later.
  const verified = async () => void (await Promise.all(verifications));

  return {
    /** Oldest first, without the lost ones. */
    sessions: () => [...sessions.values()],
    /** Changes the advertised capability, which applies to new sessions. */
    setLimits,
    setVerifier(next: Verifier): void {
      // Read when a verification starts, so one already running keeps its verifier.
      verifier = next;
    },
    /** Resolves when the verifications in progress have finished. */
    verified,
    /** Drops every unfinished session. Their request ids are forgotten, or rejected with `REQUEST_CLOSED`. */
    loseSessions({closeRequests = false} = {}): void {
      for (const session of [...sessions.values()].filter(isOpen)) {
        // The session leaves the map, but a running `verify` still holds it, and this status makes
        // it drop the outcome.
        session.status = "expired";
        sessions.delete(session.uploadId);
        // If the entry stays, a repeated request finds an expired session and is rejected. If it
        // goes, the same id opens a new session.
        if (!closeRequests) byRequest.delete(requestKey(session.owner, session.request));
      }
    },
    // Waits first, because verifications still read and write in the folder. `storage` is cleared
    // before the removal, so an upload opened meanwhile gets a new folder. Files of committed
    // projects are read from their repository in the old one.
    async deleteStorage(): Promise<void> {
      await verified();
      const folder = storage;
      storage = undefined;
      if (folder) await removePrivateFolder(folder);
    },
  };
});
