import {REACTION_MS} from "#src/lib/focus.ts";
import {shallowEqual} from "#src/lib/state/shallow-equal.ts";
import type {StudioCore} from "./studio-core.ts";
import type {StudioState} from "./studio-state.ts";

/** What others can change while the user watches. */
const screenOf = ({threadId, filePath, view, projectOpen, mobilePane}: StudioState) => ({
  threadId,
  filePath,
  view,
  projectOpen,
  mobilePane,
});
type Screen = ReturnType<typeof screenOf>;

/** Keeps the user's input with what it was meant for when others change the session or the file on screen. */
export function createScreenGuard({connection, state}: Pick<StudioCore, "connection" | "state">) {
  let change: {readonly from: Screen; readonly to: Screen; readonly until: number} | undefined;

  /** The last screen that the user had time to notice, while they react to what has replaced it. */
  const replacedScreen = () =>
    change && performance.now() < change.until && shallowEqual(screenOf(state.get()), change.to)
      ? change.from
      : undefined;

  return {
    /** Applies a change that the user has not asked for. */
    replaceScreen(fields: Partial<StudioState>): void {
      const before = state.get();
      const from = replacedScreen() ?? screenOf(before);
      state.patch(fields);
      if (state.get() !== before)
        change = {from, to: screenOf(state.get()), until: performance.now() + REACTION_MS};
    },

    /**
     * Call before the user's input takes effect. From now on, nobody else changes the session or the file under it. If
     * somebody has just done so, what was there before comes back, because the input was meant for that.
     */
    keepScreen(): void {
      const replaced = replacedScreen();
      const isThere = connection.room.get().threads.some(({id}) => id === replaced?.threadId);
      state.patch({followNewest: false, followedMemberId: null, ...(isThere && replaced)});
    },
  };
}
