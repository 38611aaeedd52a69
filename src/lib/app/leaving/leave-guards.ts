/** Decides whether the user may leave, prompting if work would be lost. */
export type LeaveGuard = () => Promise<boolean>;

/** Finishes work before leaving. Returning exactly false cancels the navigation. */
export type LeaveTask = () => Promise<unknown>;

/** The navigation itself. Returning exactly false means that the user stayed after all. */
type Action = () => unknown;

/** Every exit from a project runs the guards, then the tasks, then the navigation itself. */
export function createLeaveGuards() {
  const guards = new Set<LeaveGuard>();
  const promptListeners = new Set<() => void>();
  const tasks = new Set<LeaveTask>();
  let current: Promise<boolean> | undefined;

  const register =
    <T>(set: Set<T>) =>
    (member: T): (() => void) => {
      set.add(member);
      return () => set.delete(member);
    };

  /** Runs the action if every guard allows it. One run at a time; adding or removing a guard cancels the run. */
  const runLeaveGuards = async (action: Action): Promise<void> => {
    if (current) return;
    const {promise, resolve} = Promise.withResolvers<boolean>();
    current = promise;
    let hasLeft = false;
    try {
      const snapshot = [...guards];
      for (const guard of snapshot) if (!guards.has(guard) || !(await guard())) return;
      if (guards.size !== snapshot.length || !snapshot.every(guard => guards.has(guard))) return;
      hasLeft = (await action()) !== false;
    } finally {
      current = undefined;
      resolve(hasLeft);
    }
  };

  return {
    addLeaveGuard: register(guards),
    onLeaveGuardPrompt: register(promptListeners),
    addLeaveTask: register(tasks),

    /** A guard calls this when it starts prompting the user. */
    announceLeaveGuard(): void {
      for (const listener of [...promptListeners])
        try {
          listener();
        } catch {
          // A failing listener must not block the prompt.
        }
    },

    runLeaveGuards,

    /** The run in progress, if any. Resolves to whether the user left. */
    currentLeave: () => current,

    leaveWithGuards: (action: Action, stillValid: () => boolean = () => true): Promise<void> =>
      runLeaveGuards(async () => {
        if (!stillValid()) return false;
        for (const task of [...tasks]) {
          if (!tasks.has(task)) continue;
          if ((await task()) === false || !stillValid()) return false;
        }
        return action();
      }),

    /** Runs every task and ignores the results, for a window that closes regardless. */
    async runLeaveTasks(): Promise<void> {
      for (const task of [...tasks])
        if (tasks.has(task))
          try {
            await task();
          } catch {
            // The window is closing; the remaining tasks must still run.
          }
    },
  };
}

export const {
  addLeaveGuard,
  onLeaveGuardPrompt,
  announceLeaveGuard,
  currentLeave,
  addLeaveTask,
  runLeaveGuards,
  leaveWithGuards,
  runLeaveTasks,
} = createLeaveGuards();
