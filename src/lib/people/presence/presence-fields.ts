import * as z from "zod/mini";
import {stringOrEmpty} from "#shared/service/lenient.ts";
import type {Member} from "#shared/service/records.ts";

/** A member's awareness state, one per window. Panes add their own fields, which the peer has written. */
export interface PresenceState {
  readonly clientId: number;
  readonly user: Member;
  readonly [field: string]: unknown;
}

const presenceViewSchema = z.object({
  threadId: stringOrEmpty,
  filePath: stringOrEmpty,
  pane: z.enum(["chat", "preview", "code"]),
});
/** The awareness field `view`: what a member is looking at. */
export type PresenceView = Readonly<z.infer<typeof presenceViewSchema>>;
export type PresencePane = PresenceView["pane"];

/** The awareness field `pointer`. `x` and `y` are fractions of the pane's box; `at` is in epoch milliseconds. */
export interface PresencePointer extends PresenceView {
  readonly x: number;
  readonly y: number;
  readonly at: number;
}

/** A participant's view, if it has published a valid one. */
export const viewOf = (state: PresenceState): PresenceView | undefined =>
  z.safeParse(presenceViewSchema, state.view).data;

/** The view of a member's first window that has one. */
export function memberView(presence: readonly PresenceState[], memberId: string): PresenceView | undefined {
  return presence
    .filter(state => state.user.id === memberId)
    .map(viewOf)
    .find(view => view !== undefined);
}
