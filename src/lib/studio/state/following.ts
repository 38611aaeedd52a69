import {REACTION_MS} from "#src/lib/focus.ts";
import {memberView} from "#src/lib/people/presence/presence-fields.ts";
import {BROWSER_CLOSED} from "./pane-operations.ts";
import type {StudioCore} from "./studio-core.ts";
import type {StudioState} from "./studio-state.ts";

/** What following another member changes. It is transient, so none of it is saved. */
const screenOf = ({threadId, filePath, view, projectOpen, mobilePane}: StudioState) => ({
  threadId,
  filePath,
  view,
  projectOpen,
  mobilePane,
});
type Screen = ReturnType<typeof screenOf>;

/** Mirrors another member's session, file and pane. */
export function createFollowing({connection, state}: StudioCore) {
  /** The last screen that the user had time to notice, while they react to what has replaced it. */
  let replaced: {readonly screen: Screen; readonly until: number} | undefined;

  const mirror = () => {
    const before = state.get();
    const {followedMemberId} = before;
    const view = followedMemberId && memberView(connection.presence.get(), followedMemberId);
    if (!view) return;
    const {threadId, filePath, pane} = view;
    const panes: Partial<Screen> =
      pane === "chat" ? BROWSER_CLOSED : {projectOpen: true, mobilePane: "work", view: pane};
    state.patch({followNewest: false, threadId, filePath, ...panes});
    if (state.get() === before) return;
    const now = performance.now();
    const screen = replaced && now < replaced.until ? replaced.screen : screenOf(before);
    replaced = {screen, until: now + REACTION_MS};
  };

  return {
    /** Mirrors a member from now on; null stops. */
    followMember(followedMemberId: string | null): void {
      state.patch({followedMemberId});
      mirror();
      // The user has asked for this change.
      replaced = undefined;
    },

    /**
     * Call before the user's input takes effect. From now on, nobody else changes the session or the file under it. If
     * somebody has just done so, what was there before comes back, because the input was meant for that.
     */
    keepScreen(): void {
      const isMeantForReplaced =
        replaced && performance.now() < replaced.until && state.get().followedMemberId !== null;
      state.patch({
        followNewest: false,
        followedMemberId: null,
        ...(isMeantForReplaced && replaced?.screen),
      });
    },

    /** Returns a dispose function. */
    watchFollowedMember: (): (() => void) => connection.presence.subscribe(mirror),
  };
}
