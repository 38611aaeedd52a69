import {useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState} from "react";
import * as z from "zod/mini";
import {personalCursorCssDefault} from "#src/lib/people/personal/personal-cursor.ts";
import {usePersonalCustomization} from "#src/lib/people/personal/personal-customization.ts";
import {useEventListener} from "#src/lib/state/use-event-listener.ts";
import {clampFraction, pointWithin} from "#src/lib/studio/state/presence-publisher.ts";
import {BROWSER_PANE_ID} from "#src/lib/studio/state/studio-focus.ts";
import {createFocusGuard} from "#src/lib/workspace/preview/focus-guard.ts";
import {
  focusScript,
  PREVIEW_INPUT_MESSAGE,
  PREVIEW_INPUT_TOKEN,
} from "#src/lib/workspace/preview/focus-script.ts";
import {createMessageBudget, isFromFrame} from "#src/lib/workspace/preview/message-budget.ts";
import {
  DEFAULT_PREVIEW_CURSOR,
  PREVIEW_CURSOR_MESSAGE,
  PREVIEW_POINTER_MESSAGE,
} from "#src/lib/workspace/preview/preview-document.ts";
import {useStudio} from "../studio-context.ts";

const type = z.literal(PREVIEW_POINTER_MESSAGE);
const previewMessageSchema = z.union([
  z.object({type, kind: z.literal("leave")}),
  z.object({type, kind: z.literal("move"), x: z.number(), y: z.number()}),
  z.object({
    type: z.literal(PREVIEW_INPUT_MESSAGE),
    token: z.literal(PREVIEW_INPUT_TOKEN),
    isClick: z.boolean(),
    at: z.number(),
  }),
]);

/** Accessing `data` deserializes the message, which takes long if it is large. */
const readMessage = ({data}: MessageEvent) => z.safeParse(previewMessageSchema, data).data;

interface PreviewCursorMessage {
  readonly type: typeof PREVIEW_CURSOR_MESSAGE;
  readonly cursor: string;
}

/** Why a page was stopped: it kept taking the keyboard focus, or flooded the window with messages. */
export type PreviewAbuse = "focus" | "messages";

export interface LivePreviewProps {
  readonly html: string;
  readonly onAbuse: (abuse: PreviewAbuse) => void;
}

/**
 * Runs the project's page. Any member or agent can write that page, so it gets no origin, and its messages are
 * untrusted input. Mount it only while it is visible.
 */
export function LivePreview({html, onAbuse}: LivePreviewProps) {
  const {accountId, reportPointer, clearPointer} = useStudio();
  const frame = useRef<HTMLIFrameElement>(null);
  const cursor = personalCursorCssDefault(usePersonalCustomization(accountId)) ?? DEFAULT_PREVIEW_CURSOR;

  const [guard] = useState(() =>
    createFocusGuard({frame: () => frame.current, onAbuse: () => onAbuse("focus")}),
  );
  useLayoutEffect(() => guard.watch(), [guard]);
  const page = useMemo(() => {
    const hasFocus = guard.hasFocus();
    return {hasFocus, srcDoc: focusScript(hasFocus) + html};
  }, [guard, html]);
  // An update replaces the frame, also while the user types into it.
  useLayoutEffect(() => {
    if (page.hasFocus) guard.enter();
  }, [guard, page]);

  const sendPreviewCursor = (value: string) => {
    const message: PreviewCursorMessage = {type: PREVIEW_CURSOR_MESSAGE, cursor: value};
    frame.current?.contentWindow?.postMessage(message, "*");
  };
  const onLoad = () => {
    sendPreviewCursor(cursor);
    // The new page gets no keys from the focus that its frame got before it had loaded.
    if (page.hasFocus && guard.hasFocus()) guard.enter();
  };
  const resendCursor = useEffectEvent(sendPreviewCursor);
  useEffect(() => resendCursor(cursor), [cursor]);

  const showPointer = (element: HTMLIFrameElement, x: number, y: number) =>
    reportPointer("preview", () => {
      const pane = document.getElementById(BROWSER_PANE_ID);
      const {left, top, width, height} = element.getBoundingClientRect();
      return pane
        ? pointWithin(pane, left + clampFraction(x) * width, top + clampFraction(y) * height)
        : undefined;
    });

  const [budget] = useState(createMessageBudget);
  const onMessage = (event: MessageEvent) => {
    const element = frame.current;
    if (!element || !isFromFrame(event.source, element.contentWindow)) return;
    const startedAt = performance.now();
    const message = event.source === element.contentWindow ? readMessage(event) : undefined;
    if (!budget.spend(performance.now() - startedAt)) onAbuse("messages");
    else if (message?.type === PREVIEW_INPUT_MESSAGE) guard.reported(message.isClick, message.at);
    else if (message?.kind === "leave") clearPointer();
    else if (message?.kind === "move") showPointer(element, message.x, message.y);
  };
  useEventListener(window, "message", onMessage);

  return (
    <iframe
      // Changing `srcDoc` in place would add an entry to the window's history for every edit.
      key={html}
      ref={frame}
      className="live-preview"
      title="Live project preview"
      sandbox="allow-scripts"
      srcDoc={page.srcDoc}
      onLoad={onLoad}
    />
  );
}
