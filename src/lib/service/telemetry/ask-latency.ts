import {fieldOf} from "#shared/service/fields.ts";
import {isLive, type Message} from "#shared/service/records.ts";
import {clamp} from "#src/lib/clamp.ts";

const ASK_LATENCY_MAX_PROBES = 16;
const ASK_LATENCY_PROBE_TTL_MS = 1_800_000;
const REPLY_WITHIN_MS = 2_000;
const PRESS_WITHIN_MS = 10_000;
const MAX_REPORTED_MS = 900_000;
const PRESS_EVENTS = new Set(["submit", "keydown", "click", "pointerup"]);

/** Perceived latency of a reply, in whole milliseconds. */
export interface AskLatencyReport {
  readonly v: 1;
  readonly pressToRequestMs: number;
  readonly requestToResponseMs: number;
  readonly pressToFirstContentMs?: number;
  readonly pressToFinalMs: number;
}

/** Times one message to an agent from the key press that sent it. Times are monotonic unless noted. */
interface Probe {
  readonly roomId: string;
  readonly threadId: string;
  readonly press: number;
  readonly sent: number;
  /** Wall clock. */
  readonly at: number;
  response?: number;
  /** When the service created the user's message, by its own clock. */
  userCreatedAt?: number;
  replyId?: string;
  firstContent?: number | "pending";
  final?: number | "pending";
  reported: boolean;
}

interface AskLatencyOptions {
  readonly now?: () => number;
  readonly wallClock?: () => number;
  /** The input event being handled, if any. */
  readonly inputEvent?: () => Pick<Event, "type" | "timeStamp"> | undefined;
  readonly nextFrame?: (callback: () => void) => void;
}

const measured = (from: number, to: number) => clamp(Math.round(to - from), 0, MAX_REPORTED_MS);

/** Measures reply latency. It must never delay or fail a request or a render. */
export function createAskLatency({
  now = () => performance.now(),
  wallClock = Date.now,
  inputEvent = () => globalThis.window?.event,
  nextFrame = callback => {
    if ("requestAnimationFrame" in globalThis) requestAnimationFrame(callback);
    else setTimeout(callback, 0);
  },
}: AskLatencyOptions = {}) {
  let askLatencyProbes: Probe[] = [];

  const pressBefore = (sent: number): number => {
    const event = inputEvent();
    if (!event || !PRESS_EVENTS.has(event.type)) return sent;
    const {timeStamp} = event;
    return timeStamp > 0 && timeStamp <= sent && sent - timeStamp < PRESS_WITHIN_MS ? timeStamp : sent;
  };

  const matchLatencyProbe = (roomId: string, message: Message): Probe | undefined => {
    const bound = askLatencyProbes.find(probe => probe.replyId === message.id);
    if (bound || message.role !== "assistant" || message.origin) return bound;
    const createdAt = Date.parse(message.createdAt);
    const probe = askLatencyProbes.find(({replyId, userCreatedAt, ...request}) => {
      if (replyId || userCreatedAt === undefined) return false;
      if (request.roomId !== roomId || request.threadId !== message.threadId) return false;
      return createdAt >= userCreatedAt && createdAt - userCreatedAt < REPLY_WITHIN_MS;
    });
    if (probe) probe.replyId = message.id;
    return probe;
  };

  const finish = (probe: Probe, send: (report: AskLatencyReport) => void) => {
    const final = now();
    probe.final = final;
    if (probe.reported || probe.response === undefined) return;
    probe.reported = true;
    askLatencyProbes = askLatencyProbes.filter(other => other !== probe);
    send({
      v: 1,
      pressToRequestMs: measured(probe.press, probe.sent),
      requestToResponseMs: measured(probe.sent, probe.response),
      ...(typeof probe.firstContent === "number" && {
        pressToFirstContentMs: measured(probe.press, probe.firstContent),
      }),
      pressToFinalMs: measured(probe.press, final),
    });
  };

  const ignoreErrors = <T>(measure: () => T): T | undefined => {
    try {
      return measure();
    } catch {
      return undefined;
    }
  };

  return {
    /** Call before sending any request; returns a callback for the response. */
    startAskLatencyProbe: (path: string, method: string | undefined, body: unknown) =>
      ignoreErrors(() => {
        const room = /^\/rooms\/([^/]+)\/messages$/.exec(path)?.[1];
        const threadId = fieldOf(body, "threadId");
        if (method !== "POST" || !room || fieldOf(body, "askAgent") !== true) return undefined;
        if (typeof threadId !== "string" || typeof fieldOf(body, "clientId") !== "string") return undefined;
        const sent = now();
        const at = wallClock();
        const probe: Probe = {
          roomId: decodeURIComponent(room),
          threadId,
          press: pressBefore(sent),
          sent,
          at,
          reported: false,
        };
        const recent = askLatencyProbes.filter(other => at - other.at <= ASK_LATENCY_PROBE_TTL_MS);
        askLatencyProbes = [...recent, probe].slice(-ASK_LATENCY_MAX_PROBES);

        return (response: unknown) => {
          probe.response = now();
          const createdAt = Date.parse(String(fieldOf(response, "createdAt")));
          if (fieldOf(response, "role") === "user" && !Number.isNaN(createdAt))
            probe.userCreatedAt = createdAt;
        };
      }),

    /** Called on every render of a reply; calls `send` once, when the reply has ended. */
    reportAskLatency(roomId: string, message: Message, send: (report: AskLatencyReport) => void): void {
      ignoreErrors(() => {
        const probe = matchLatencyProbe(roomId, message);
        if (!probe || probe.reported) return;
        if (message.content && probe.firstContent === undefined) {
          probe.firstContent = "pending";
          nextFrame(() => {
            probe.firstContent = now();
          });
        }
        if (!isLive(message) && probe.final === undefined) {
          probe.final = "pending";
          nextFrame(() => ignoreErrors(() => finish(probe, send)));
        }
      });
    },
  };
}

export const {startAskLatencyProbe, reportAskLatency} = createAskLatency();
