import * as z from "zod/mini";
import {lenientString} from "#shared/service/lenient.ts";
import {clamp} from "#src/lib/clamp.ts";
import type {PresencePane} from "#src/lib/people/presence/presence-fields.ts";
import type {Person} from "../person.ts";

const POINTER_TTL_MS = 8000;
const MARK_WIDTH_PX = 26;
const LABEL_MIN_PX = 44;
const LABEL_MAX_PX = 180;
const LABEL_HEIGHT_PX = 52;

const pointerSchema = z.object({
  x: z.number(),
  y: z.number(),
  at: z.number(),
  pane: z.string(),
  threadId: lenientString,
  filePath: lenientString,
});

/** An awareness state. `pointer` comes from a peer and has not been validated. */
export interface PointerPresence {
  readonly user?: Person;
  readonly pointer?: unknown;
}

export interface RemotePointersProps {
  readonly presence: readonly PointerPresence[];
  /** The viewer, whose own pointer is never shown. */
  readonly memberId: string;
  readonly pane: PresencePane | "demo";
  readonly threadId?: string;
  readonly filePath?: string;
  readonly hidden: boolean;
}

export interface VisiblePointer {
  readonly user: Person;
  readonly x: number;
  readonly y: number;
}

/** The other members' recent pointers over the same content as the viewer's pane. */
export function visibleRemotePointers(props: RemotePointersProps, now: number): VisiblePointer[] {
  const {presence, memberId, pane, threadId, filePath, hidden} = props;
  if (hidden) return [];
  return presence.flatMap(({user, pointer: published}) => {
    if (!user || user.id === memberId || !published) return [];
    const {data: pointer} = z.safeParse(pointerSchema, published);
    if (pointer?.pane !== pane || now - pointer.at >= POINTER_TTL_MS) return [];
    if (pane === "chat" && pointer.threadId !== threadId) return [];
    if (pane === "code" && pointer.filePath !== filePath) return [];
    return [{user, x: pointer.x, y: pointer.y}];
  });
}

export interface PointerPlacement {
  /** Fractions of the layer's size. */
  readonly x: number;
  readonly y: number;
  /** The label is left of, or above, the mark. */
  readonly flipX: boolean;
  readonly flipY: boolean;
  /** Pixels that put the mark's tip on the position. */
  readonly offsetX: number;
  readonly offsetY: number;
  readonly labelWidth: number;
}

/** Keeps the label inside the layer. `width` and `height` are 0 until the layer has been measured. */
export function pointerLabelPlacement(
  rawX: number,
  rawY: number,
  width: number,
  height: number,
): PointerPlacement {
  const x = clamp(rawX, 0, 1);
  const y = clamp(rawY, 0, 1);
  const left = x * width;
  const right = width - left;
  const above = y * height;
  const below = height - above;
  const flipX = x > 0.7 || (right < MARK_WIDTH_PX + LABEL_MAX_PX && left > right);
  const flipY = y > 0.8 || (below < LABEL_HEIGHT_PX && above > below);
  const room = (flipX ? left : right) - MARK_WIDTH_PX;
  return {
    x,
    y,
    flipX,
    flipY,
    offsetX: flipX ? -24 : -2,
    offsetY: flipY ? -26 : -2,
    labelWidth: width > 0 ? clamp(room, LABEL_MIN_PX, LABEL_MAX_PX) : LABEL_MAX_PX,
  };
}
