import * as z from "zod/mini";
import {numberOrZero} from "#shared/service/lenient.ts";
import {clamp} from "#src/lib/clamp.ts";

/** A transcript closer than this to its end follows the newest message. */
export const READING_FOLLOW_THRESHOLD_PX = 90;
export const READING_POSITION_SAVE_DELAY_MS = 250;
export const MAX_THREAD_ID_LENGTH = 256;
const MAX_POSITIONS = 30;
const MAX_OFFSET_PX = 100_000;

const readingPositionSchema = z.union([
  z.object({following: z.literal(true)}),
  z.object({
    following: z.literal(false),
    anchorMessageId: z.string().check(z.minLength(1), z.maxLength(300)),
    /** From the top of the transcript's viewport to the top of the anchor message, in pixels. */
    offset: z.pipe(
      numberOrZero,
      z.transform(offset => clamp(offset, -MAX_OFFSET_PX, MAX_OFFSET_PX)),
    ),
  }),
]);
export type ReadingPosition = Readonly<z.infer<typeof readingPositionSchema>>;

/** By session id, least recently saved first. */
export type ReadingPositions = Readonly<Record<string, ReadingPosition>>;

/** Keeps the valid entries among the 30 most recent. */
export function parseReadingPositions(stored: Readonly<Record<string, unknown>>): ReadingPositions {
  const entries = Object.entries(stored).slice(-MAX_POSITIONS);
  return Object.fromEntries(
    entries.flatMap(([threadId, value]) => {
      const {data} = z.safeParse(readingPositionSchema, value);
      return data && threadId.length <= MAX_THREAD_ID_LENGTH ? [[threadId, data]] : [];
    }),
  );
}

/** Records a session's position as the most recent one, and evicts the oldest beyond 30. */
export function withReadingPosition(
  positions: ReadingPositions | undefined,
  threadId: string,
  position: ReadingPosition,
): ReadingPositions {
  const others = Object.entries(positions ?? {}).filter(([id]) => id !== threadId);
  return Object.fromEntries([...others.slice(1 - MAX_POSITIONS), [threadId, position]]);
}

export const isNearEnd = ({scrollHeight, scrollTop, clientHeight}: Element): boolean =>
  scrollHeight - scrollTop - clientHeight < READING_FOLLOW_THRESHOLD_PX;

/** Anchors the position to the first message that reaches into the viewport, unless the end is near. */
export function captureReadingPosition(
  scroller: Element,
  messageElements: Iterable<Element>,
): ReadingPosition {
  if (isNearEnd(scroller)) return {following: true};
  const viewportTop = scroller.getBoundingClientRect().top;
  for (const element of messageElements) {
    const anchorMessageId = element.getAttribute("data-message-id");
    if (!anchorMessageId) continue;
    const {top, bottom} = element.getBoundingClientRect();
    if (bottom > viewportTop + 1)
      return {following: false, anchorMessageId, offset: Math.round(top - viewportTop)};
  }
  return {following: true};
}
