/*
 * Pauses a run while a user operates a simulated browser page over HTTP. `handOver` stores a live
 * handoff and waits for its `ended` promise, while the routes list a thread's handoffs, serve
 * frames by long polling, apply input, and complete or cancel. The handoffs share one in-memory
 * array and stay in it after they end, so the list also reports closed ones. A change of page or
 * status advances the frame, which wakes the waiting polls.
 */
import {setTimeout as sleep} from "node:timers/promises";
import {z} from "zod";
import {accounts} from "../accounts/accounts.ts";
import {browserSignIns} from "../accounts/browser-sign-ins.ts";
import type {Run} from "../conversation/run-types.ts";
import {threads} from "../conversation/threads.ts";
import {defineModule} from "../core.ts";
import {HttpError, type RequestContext} from "../http/router.ts";
import {rooms} from "../projects/rooms.ts";
import {inputEvent} from "./handoff-input.ts";
import {applyInput, openPage, pageTitle, type RemotePage, renderPage, VIEWPORT} from "./remote-page.ts";

const MAX_WAIT_MS = 10_000;

/** An agent's request for the user to take over its browser. */
export interface HandoffRequest {
  readonly mode: "login" | "handoff";
  /**
   * The page to open first. In login mode its hostname is also reported as `loginSite`, which
   * stays the same when the user navigates elsewhere.
   */
  readonly url: string;
  readonly reason: string;
  readonly proposedDomains: readonly {readonly domain: string; readonly idp: boolean}[];
}

interface Handoff {
  readonly id: string;
  readonly run: Run;
  readonly request: HandoffRequest;
  /**
   * Settles once: with the chosen domains when the user finishes, or with undefined when the
   * handoff ends without any.
   */
  readonly ended: PromiseWithResolvers<readonly string[] | undefined>;
  status: "live" | "done" | "cancelled" | "unattended" | "expired";
  page: RemotePage;
  /** Sequence number of the latest frame. */
  frame: number;
  /**
   * Serves a single frame and is then replaced, so a waiter must take the promise that is current
   * when it starts to wait.
   */
  nextFrame: PromiseWithResolvers<void>;
}

/** Hands an agent's browser to the thread owner. */
export const browserHandoffs = defineModule(core => {
  const {routes} = core;
  const projects = rooms(core);
  const sessions = threads(core);
  const handoffs: Handoff[] = [];

  // Every route reaches its handoffs through here, so the room and thread checks run before any
  // handoff is looked at.
  function inSession(ctx: RequestContext, roomId: string, threadId: string): Handoff[] {
    const {room, member} = projects.authorize(ctx, roomId);
    sessions.findOwn(room, threadId, member.id);
    return handoffs.filter(({run}) => run.reply.threadId === threadId);
  }

  // Searches only this thread, so an id from another thread gives the same 404 as an unknown one.
  function find(ctx: RequestContext, roomId: string, threadId: string, id: string): Handoff {
    const handoff = inSession(ctx, roomId, threadId).find(candidate => candidate.id === id);
    if (!handoff) throw new HttpError(404, "This browser window no longer exists.");
    return handoff;
  }

  function findLive(...args: Parameters<typeof find>): Handoff {
    const handoff = find(...args);
    if (handoff.status !== "live") throw new HttpError(409, "This browser window already closed.");
    return handoff;
  }

  // Resolves the old promise before replacing it. The other way round, current waiters would sleep
  // until their timeout and later ones would find a promise that is already resolved.
  function advanceFrame(handoff: Handoff): void {
    handoff.frame += 1;
    handoff.nextFrame.resolve();
    handoff.nextFrame = Promise.withResolvers();
  }

  // Sets the status before waking the polls, so that they see a closed handoff and return an empty
  // object instead of rendering a frame.
  function end(handoff: Handoff, status: Handoff["status"], domains?: readonly string[]): void {
    handoff.status = status;
    handoff.ended.resolve(domains);
    advanceFrame(handoff);
  }

  const path = "/rooms/:room/threads/:thread/browser-handoffs";
  routes.get(path, (ctx, room, thread) => ({
    handoffs: inSession(ctx, room, thread).map(({id, status, page, request}) => ({
      id,
      status,
      mode: request.mode,
      host: new URL(page.url).hostname,
      loginSite: request.mode === "login" ? new URL(request.url).hostname : "",
      reason: request.reason,
      proposedDomains: request.proposedDomains,
    })),
  }));

  routes.get(`${path}/:handoff/frame`, async (ctx, room, thread, id) => {
    const handoff = find(ctx, room, thread, id);
    const after = Number(ctx.query.get("after"));
    const waitMs = Math.min(Number(ctx.query.get("waitMs")), MAX_WAIT_MS);
    // Waits only if the client already has the latest frame. With `after=3` and frame 3 it waits
    // for frame 4, for 10 seconds at most; with frame 5 it answers at once. The timer is
    // unreferenced, so it does not keep the process running.
    if (handoff.status === "live" && handoff.frame <= after)
      await Promise.race([handoff.nextFrame.promise, sleep(waitMs, undefined, {ref: false})]);
    // Checked again because the wait may have ended by timeout or because the handoff closed.
    if (handoff.status !== "live" || handoff.frame <= after) return {};
    // Taken together before rendering, so that `seq` still belongs to the drawn page if input
    // arrives in the meantime.
    const {frame: seq, page} = handoff;
    const jpeg = (await renderPage(page)).toString("base64");
    return {seq, jpeg, ...VIEWPORT, url: page.url, title: pageTitle(page), host: new URL(page.url).hostname};
  });

  routes.post(`${path}/:handoff/inputs`, async (ctx, room, thread, id) => {
    const handoff = findLive(ctx, room, thread, id);
    const {events} = await ctx.body(z.strictObject({events: z.array(inputEvent).min(1).max(16)}));
    // Each event acts on the page that the previous one produced. The whole batch then counts as
    // one frame, so 16 events wake the polls once.
    handoff.page = events.reduce(applyInput, handoff.page);
    advanceFrame(handoff);
    return {};
  });

  routes.post(`${path}/:handoff/done`, async (ctx, room, thread, id) => {
    const handoff = findLive(ctx, room, thread, id);
    const {domains} = await ctx.body(z.strictObject({domains: z.array(z.string()).max(16)}));
    const proposed = handoff.request.proposedDomains.map(({domain}) => domain);
    // An empty list passes, so the user can finish without saving a sign-in. The run then receives
    // an empty array, not undefined.
    if (!domains.every(domain => proposed.includes(domain)))
      throw new HttpError(422, "Choose only sites from the list.");
    for (const domain of domains) browserSignIns(core).save(accounts(core).authenticate(ctx), domain);
    end(handoff, "done", domains);
    return {};
  });

  routes.post(`${path}/:handoff/cancel`, async (ctx, room, thread, id) => {
    const handoff = findLive(ctx, room, thread, id);
    await ctx.body(z.strictObject({}));
    end(handoff, "cancelled");
    return {};
  });

  return {
    all: (): readonly Handoff[] => handoffs,
    end,
    /**
     * Resolves with the domains whose login the user saved, or undefined if the handoff was not completed.
     */
    async handOver(run: Run, request: HandoffRequest): Promise<readonly string[] | undefined> {
      const handoff: Handoff = {
        id: core.id("handoff"),
        run,
        request,
        ended: Promise.withResolvers(),
        status: "live",
        page: openPage(request.url),
        frame: 1,
        nextFrame: Promise.withResolvers(),
      };
      handoffs.push(handoff);
      // An abort makes `handOver` resolve with undefined instead of rejecting. The status check
      // keeps a completed handoff from turning into a cancelled one.
      run.abortController.signal.addEventListener("abort", () => {
        if (handoff.status === "live") end(handoff, "cancelled");
      });
      return await handoff.ended.promise;
    },
  };
});
