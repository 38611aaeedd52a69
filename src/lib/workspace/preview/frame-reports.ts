import * as z from "zod/mini";
import {PREVIEW_INPUT_MESSAGE, PREVIEW_POINTER_MESSAGE} from "./focus-script.ts";
import {createMessageBudget} from "./message-budget.ts";

const type = z.literal(PREVIEW_POINTER_MESSAGE);
const reportSchema = z.union([
  z.object({type, kind: z.literal("leave")}),
  z.object({type, kind: z.literal("move"), x: z.number(), y: z.number()}),
  z.object({type: z.literal(PREVIEW_INPUT_MESSAGE), isClick: z.boolean(), at: z.number()}),
]);

type FrameReport = z.infer<typeof reportSchema>;

export interface FrameReportsOptions {
  readonly frame: () => HTMLIFrameElement | null;
  /** Receives what the user does in the frame. */
  readonly onReport: (report: FrameReport) => void;
  /** The page slows down the window with messages. */
  readonly onFlood: () => void;
}

/** Whether a message comes from the frame or from one that its page has embedded, and may have removed since. */
function isFromFrame(source: MessageEventSource | null, frame: Window): boolean {
  // The window of a removed frame. Nothing else here sends such messages.
  if (!source) return true;
  let sender = "parent" in source ? source : null;
  while (sender && sender !== frame) sender = sender.parent === sender ? null : sender.parent;
  return sender !== null;
}

/**
 * Listens to the script that `focusScript` puts before the page. Anything else can come from the page, and its `data`
 * must never be accessed: that deserializes the message, which can take many seconds. Call this before the frame's
 * first script can run. Returns a dispose function.
 */
export function watchFrameReports({frame, onReport, onFlood}: FrameReportsOptions): () => void {
  const budget = createMessageBudget();
  let connected: Window | undefined;
  let port: MessagePort | undefined;

  const onPortMessage = ({data}: MessageEvent) => {
    // A report from a page that was replaced meanwhile can still arrive.
    if (frame()?.contentWindow !== connected) return;
    if (!budget.spend()) return onFlood();
    const report = z.safeParse(reportSchema, data).data;
    if (report) onReport(report);
  };

  const onMessage = ({source, ports}: MessageEvent) => {
    const current = frame()?.contentWindow;
    if (!current || !isFromFrame(source, current)) return;
    if (!budget.spend()) return onFlood();
    // Only the first message of a frame is sure to come from our script.
    if (source !== current || connected === current) return;
    connected = current;
    port?.close();
    port = ports[0];
    port?.addEventListener("message", onPortMessage);
    port?.start();
  };
  addEventListener("message", onMessage);
  return () => {
    removeEventListener("message", onMessage);
    port?.close();
  };
}
