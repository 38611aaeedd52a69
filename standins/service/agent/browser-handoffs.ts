import {setTimeout as sleep} from "node:timers/promises";
import {z} from "zod";
import type {Run} from "../conversation/run-types.ts";
import {threads} from "../conversation/threads.ts";
import {defineModule} from "../core.ts";
import {HttpError, type RequestContext} from "../http/router.ts";
import {rooms} from "../projects/rooms.ts";

const VIEWPORT = {width: 1280, height: 800};
const MAX_WAIT_MS = 10_000;

const KEY = /^(Enter|Tab|Backspace|Delete|Escape|Arrow(Up|Down|Left|Right)|Page(Up|Down)|Home|End|Space)$/;

const pixel = z.int().min(0).max(4096);
const inputEvent = z.discriminatedUnion("type", [
  z.strictObject({
    type: z.literal("click"),
    x: pixel,
    y: pixel,
    button: z.enum(["left", "right"]).optional(),
  }),
  z.strictObject({type: z.literal("type"), text: z.string().min(1).max(4096)}),
  z.strictObject({
    type: z.literal("key"),
    key: z.string().regex(KEY),
    modifiers: z
      .array(z.enum(["Shift", "Control", "Alt", "Meta"]))
      .max(4)
      .optional(),
  }),
  z.strictObject({type: z.literal("scroll"), dy: z.int().min(-4000).max(4000)}),
  z.strictObject({type: z.literal("navigate"), url: z.url({protocol: /^https?$/}).max(2048)}),
]);
export type HandoffInput = z.infer<typeof inputEvent>;

/** An agent's request for the user to take over its browser. */
export interface HandoffRequest {
  readonly mode: "login" | "handoff";
  readonly url: string;
  readonly reason: string;
  readonly proposedDomains: readonly {readonly domain: string; readonly idp: boolean}[];
}

interface Handoff {
  readonly id: string;
  readonly run: Run;
  readonly request: HandoffRequest;
  readonly inputs: HandoffInput[];
  readonly ended: PromiseWithResolvers<readonly string[] | undefined>;
  status: "live" | "done" | "cancelled" | "unattended" | "expired";
  url: string;
  /** Sequence number of the latest frame. */
  frame: number;
  nextFrame: PromiseWithResolvers<void>;
}

/** Hands an agent's browser to the thread owner. Frames are synthetic images of the input received. */
export const browserHandoffs = defineModule(core => {
  const {routes} = core;
  const projects = rooms(core);
  const sessions = threads(core);
  const handoffs: Handoff[] = [];

  function inSession(ctx: RequestContext, roomId: string, threadId: string): Handoff[] {
    const {room, member} = projects.authorize(ctx, roomId);
    sessions.findOwn(room, threadId, member.id);
    return handoffs.filter(({run}) => run.reply.threadId === threadId);
  }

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

  function advanceFrame(handoff: Handoff): void {
    handoff.frame += 1;
    handoff.nextFrame.resolve();
    handoff.nextFrame = Promise.withResolvers();
  }

  function end(handoff: Handoff, status: Handoff["status"], domains?: readonly string[]): void {
    handoff.status = status;
    handoff.ended.resolve(domains);
    advanceFrame(handoff);
  }

  const path = "/rooms/:room/threads/:thread/browser-handoffs";
  routes.get(path, (ctx, room, thread) => ({
    handoffs: inSession(ctx, room, thread).map(({id, status, url, request}) => ({
      id,
      status,
      mode: request.mode,
      host: new URL(url).hostname,
      loginSite: request.mode === "login" ? new URL(request.url).hostname : "",
      reason: request.reason,
      proposedDomains: request.proposedDomains,
    })),
  }));

  routes.get(`${path}/:handoff/frame`, async (ctx, room, thread, id) => {
    const handoff = find(ctx, room, thread, id);
    const after = Number(ctx.query.get("after"));
    const waitMs = Math.min(Number(ctx.query.get("waitMs")), MAX_WAIT_MS);
    if (handoff.status === "live" && handoff.frame <= after)
      await Promise.race([handoff.nextFrame.promise, sleep(waitMs, undefined, {ref: false})]);
    if (handoff.status !== "live" || handoff.frame <= after) return {};
    const {frame: seq, url} = handoff;
    const jpeg = (await renderFrame(handoff)).toString("base64");
    return {seq, jpeg, ...VIEWPORT, url, title: "A page", host: new URL(url).hostname};
  });

  routes.post(`${path}/:handoff/inputs`, async (ctx, room, thread, id) => {
    const handoff = findLive(ctx, room, thread, id);
    const {events} = await ctx.body(z.strictObject({events: z.array(inputEvent).min(1).max(16)}));
    handoff.inputs.push(...events);
    for (const event of events) if (event.type === "navigate") handoff.url = event.url;
    advanceFrame(handoff);
    return {};
  });

  routes.post(`${path}/:handoff/done`, async (ctx, room, thread, id) => {
    const handoff = findLive(ctx, room, thread, id);
    const {domains} = await ctx.body(z.strictObject({domains: z.array(z.string()).max(16)}));
    const proposed = handoff.request.proposedDomains.map(({domain}) => domain);
    if (!domains.every(domain => proposed.includes(domain)))
      throw new HttpError(422, "Choose only sites from the list.");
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
        inputs: [],
        ended: Promise.withResolvers(),
        status: "live",
        url: request.url,
        frame: 1,
        nextFrame: Promise.withResolvers(),
      };
      handoffs.push(handoff);
      run.abortController.signal.addEventListener("abort", () => {
        if (handoff.status === "live") end(handoff, "cancelled");
      });
      return await handoff.ended.promise;
    },
  };
});

/** Renders the URL and the most recent input events as a JPEG. */
async function renderFrame({url, inputs}: Handoff): Promise<Buffer> {
  const {default: sharp} = await import("sharp");
  const lines = [url, ...inputs.slice(-10).map(input => JSON.stringify(input))].map((line, index) => {
    const text = line.slice(0, 90).replaceAll("&", "&amp;").replaceAll("<", "&lt;");
    return `<text x="60" y="${100 + index * 56}">${text}</text>`;
  });
  const {width, height} = VIEWPORT;
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" font-size="26"
    font-family="sans-serif" fill="#400000"><rect width="100%" height="100%" fill="#fffdf6"/>${lines.join("")}</svg>`;
  return await sharp(Buffer.from(picture)).jpeg().toBuffer();
}
