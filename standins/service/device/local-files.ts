/*
 * Passes file requests from an agent to a desktop that polls for them, and the encrypted replies
 * back. The desktop first obtains a grant for a thread, then polls for requests and posts one
 * reply for each, and every such call keeps the grant alive. `request` returns a promise that
 * settles with the desktop's reply or, when the grant ends, with "not-allowed". A thread has at
 * most one grant, and the open requests live inside it.
 */
import {z} from "zod";
import {threads} from "../conversation/threads.ts";
import {defineModule} from "../core.ts";
import {HttpError, type RequestContext} from "../http/router.ts";
import {rooms} from "../projects/rooms.ts";
import {createRequester, envelopeSchema} from "./file-requester.ts";

/**
 * A grant ends this long after its last poll or reply, so the desktop must poll more often than
 * every 10 seconds.
 */
const GRANT_EXPIRY_MS = 10_000;
const REQUESTS_PER_POLL = 16;
const ROUTE = "/rooms/:room/sessions/:thread/local-files";

const emptyBody = z.strictObject({});
const replySchema = z.union([
  z.strictObject({envelope: envelopeSchema}),
  z.strictObject({error: z.enum(["not-readable", "not-regular", "too-large"])}),
]);

/** "not-allowed": the session has no grant, or it ended before the reply. */
export type FileOutcome =
  {readonly bytes: Buffer} | {readonly error: "not-allowed" | "not-readable" | "not-regular" | "too-large"};

interface FileRequest {
  readonly path: string;
  readonly requester: ReturnType<typeof createRequester>;
  readonly resolve: (outcome: FileOutcome) => void;
  /**
   * Set when a poll hands the request out. It keeps later polls from repeating the request, and a
   * reply is accepted only once it is set.
   */
  delivered: boolean;
}

interface Grant {
  readonly id: string;
  readonly requests: Map<string, FileRequest>;
  readonly expiry: NodeJS.Timeout;
}

/** Relays an agent's file requests to the desktop that holds its thread's grant. */
export const localFiles = defineModule(core => {
  const {routes} = core;
  const grantsByThread = new Map<string, Grant>();

  // Also works for a thread without a grant. Resolving the open requests is essential, because
  // their callers would otherwise wait forever.
  function endGrant(threadId: string): void {
    const grant = grantsByThread.get(threadId);
    grantsByThread.delete(threadId);
    clearTimeout(grant?.expiry);
    for (const {resolve} of grant?.requests.values() ?? []) resolve({error: "not-allowed"});
  }

  function authorize(ctx: RequestContext, roomId: string, threadId: string): void {
    const {room, member} = rooms(core).authorize(ctx, roomId);
    threads(core).findOwn(room, threadId, member.id);
  }

  // Requires the id of the current grant, so a desktop whose grant was replaced gets a 404 and
  // cannot touch the new one. Success restarts the expiry timer.
  function findGrant(ctx: RequestContext, roomId: string, threadId: string, grantId: string): Grant {
    authorize(ctx, roomId, threadId);
    const grant = grantsByThread.get(threadId);
    if (grant?.id !== grantId) throw new HttpError(404, "This local file grant has ended.");
    grant.expiry.refresh();
    return grant;
  }

  routes.post(`${ROUTE}/allow`, async (ctx, roomId, threadId) => {
    authorize(ctx, roomId, threadId);
    await ctx.body(emptyBody);
    // The old timer must be cleared before a new grant is stored. It ends grants by thread id, so
    // it would otherwise cut the new one short.
    endGrant(threadId);
    const expiry = setTimeout(endGrant, GRANT_EXPIRY_MS, threadId).unref();
    const id = core.uuid();
    grantsByThread.set(threadId, {id, requests: new Map(), expiry});
    return {grantId: id};
  });

  routes.post(`${ROUTE}/:grant/poll`, async (ctx, roomId, threadId, grantId) => {
    const {requests} = findGrant(ctx, roomId, threadId, grantId);
    await ctx.body(emptyBody);
    // A map keeps insertion order, so the oldest requests go first. Of 20 waiting requests, one
    // poll returns 16 and the next returns 4.
    const batch = [...requests].filter(([, {delivered}]) => !delivered).slice(0, REQUESTS_PER_POLL);
    for (const [, request] of batch) request.delivered = true;
    return {
      requests: batch.map(([requestId, {path, requester}]) => ({
        requestId,
        publicKey: requester.publicKey,
        path,
      })),
    };
  });

  routes.post(`${ROUTE}/:grant/replies/:request`, async (ctx, roomId, threadId, grantId, requestId) => {
    const {requests} = findGrant(ctx, roomId, threadId, grantId);
    const reply = await ctx.body(replySchema);
    const request = requests.get(requestId);
    if (!request?.delivered) throw new HttpError(404, "Nobody is waiting for this file.");
    // The request id is part of the decryption key, so it must be the one sent with the poll. If
    // decryption throws, the request stays open until another reply arrives or the grant ends.
    request.resolve("error" in reply ? reply : {bytes: request.requester.decrypt(reply.envelope, requestId)});
    requests.delete(requestId);
  });

  routes.delete(`${ROUTE}/:grant`, (ctx, roomId, threadId, grantId) => {
    findGrant(ctx, roomId, threadId, grantId);
    endGrant(threadId);
  });

  return {
    grantIdOf: (threadId: string) => grantsByThread.get(threadId)?.id,

    /** Requests a file as the thread's agent would, with a new key. */
    request: (threadId: string, path: string) =>
      new Promise<FileOutcome>(resolve => {
        const grant = grantsByThread.get(threadId);
        if (!grant) return resolve({error: "not-allowed"});
        // Each request gets its own key pair, so a reply to one cannot be decrypted as the reply
        // to another.
        grant.requests.set(core.uuid(), {path, requester: createRequester(), resolve, delivered: false});
      }),
  };
});
