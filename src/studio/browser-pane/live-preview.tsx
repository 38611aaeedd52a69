import {useEffect, useEffectEvent, useRef} from "react";
import * as z from "zod/mini";
import {useEventListener} from "#src/kit/hooks/use-event-listener.ts";
import {personalCursorCssDefault} from "#src/lib/people/personal/personal-cursor.ts";
import {usePersonalCustomization} from "#src/lib/people/personal/personal-customization.ts";
import {clampFraction, pointWithin} from "#src/lib/studio/state/presence-publisher.ts";
import {BROWSER_PANE_ID} from "#src/lib/studio/state/studio-focus.ts";
import {isWorkSurfaceVisible} from "#src/lib/studio/state/studio-state.ts";
import {
  DEFAULT_PREVIEW_CURSOR,
  PREVIEW_CURSOR_MESSAGE,
  PREVIEW_POINTER_MESSAGE,
} from "#src/lib/workspace/preview/preview-document.ts";
import {useStudio, useStudioState} from "../studio-context.ts";

const type = z.literal(PREVIEW_POINTER_MESSAGE);
const previewPointerMessageSchema = z.union([
  z.object({type, kind: z.literal("leave")}),
  z.object({type, kind: z.literal("move"), x: z.number(), y: z.number()}),
]);

type PreviewPointerMessage = z.infer<typeof previewPointerMessageSchema>;

interface PreviewCursorMessage {
  readonly type: typeof PREVIEW_CURSOR_MESSAGE;
  readonly cursor: string;
}

/**
 * Runs the project's page. Any member or agent can write that page, so it gets no origin, and its messages are
 * untrusted input.
 */
export function LivePreview({html}: {readonly html: string}) {
  const {accountId, reportPointer, clearPointer} = useStudio();
  const frame = useRef<HTMLIFrameElement>(null);
  const visible = useStudioState(isWorkSurfaceVisible);
  const cursor = personalCursorCssDefault(usePersonalCustomization(accountId)) ?? DEFAULT_PREVIEW_CURSOR;

  const sendPreviewCursor = (value: string) => {
    const message: PreviewCursorMessage = {type: PREVIEW_CURSOR_MESSAGE, cursor: value};
    frame.current?.contentWindow?.postMessage(message, "*");
  };
  const resendCursor = useEffectEvent(sendPreviewCursor);
  useEffect(() => {
    if (visible) resendCursor(cursor);
  }, [cursor, visible]);

  const onMessage = ({source, data}: MessageEvent) => {
    const element = frame.current;
    const pane = document.getElementById(BROWSER_PANE_ID);
    if (!element || !pane || source !== element.contentWindow) return;
    const message: PreviewPointerMessage | undefined = z.safeParse(previewPointerMessageSchema, data).data;
    if (message?.kind === "leave") clearPointer();
    if (message?.kind !== "move") return;
    reportPointer("preview", () => {
      const {left, top, width, height} = element.getBoundingClientRect();
      return pointWithin(
        pane,
        left + clampFraction(message.x) * width,
        top + clampFraction(message.y) * height,
      );
    });
  };
  useEventListener(window, "message", onMessage, {enabled: visible});

  return (
    <iframe
      // Changing `srcDoc` in place would add an entry to the window's history for every edit.
      key={html}
      ref={frame}
      className="live-preview"
      title="Live project preview"
      sandbox="allow-scripts"
      srcDoc={html}
      onLoad={() => sendPreviewCursor(cursor)}
    />
  );
}
