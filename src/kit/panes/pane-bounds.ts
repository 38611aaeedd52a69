import {clamp} from "#src/lib/clamp.ts";

export type PaneKind = "sidebar" | "chat";

export interface PaneBounds {
  readonly min: number;
  readonly max: number;
}

/** A pane's size limits: pixels for the sidebar, percent of the container for the chat. */
export function paneBounds(kind: PaneKind, containerWidth: number, reserve = 0): PaneBounds {
  if (kind === "sidebar") return {min: 180, max: clamp(containerWidth - 560 - reserve, 180, 380)};
  // The chat keeps 340 px, or half of a narrow window; the pane beside it keeps 300 px.
  const min = Math.min(50, (340 / containerWidth) * 100);
  return {min, max: Math.max(min, 100 - (300 / containerWidth) * 100)};
}
