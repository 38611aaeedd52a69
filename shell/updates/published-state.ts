/** An updater's state, as every window sees it. */
export function createPublishedState<State extends object>(initial: State, onState?: (state: State) => void) {
  let state = initial;
  let frozen = false;
  return {
    get: (): State => ({...state}),

    /** Merges the patch and publishes the result. A field set to undefined is removed. */
    patch(patch: Partial<State>): void {
      if (frozen) return;
      state = {...state, ...patch};
      for (const key in patch) if (patch[key] === undefined) delete state[key];
      onState?.({...state});
    },

    /** Ignores all later patches. */
    freeze(): void {
      frozen = true;
    },
  };
}
