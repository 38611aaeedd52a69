/** Asks the user, where needed, whether work may be left behind. */
export type LeaveGuard = () => Promise<boolean>;

/** Finishes work before a leave. Answering exactly false keeps the user. */
export type LeaveTask = () => Promise<unknown>;

type Action = () => unknown;

/** What every way out of a project runs first: the questions, then the work to finish, then the leave. */
export function createLeaveGuards() {
  const guards = new Set<LeaveGuard>();
  const promptListeners = new Set<() => void>();
  const tasks = new Set<LeaveTask>();
  let isRunning = false;

  const register =
    <T>(set: Set<T>) =>
    (member: T): (() => void) => {
      set.add(member);
      return () => set.delete(member);
    };

  /** Runs the action when every guard allows. One run at a time; a guard that comes or goes meanwhile ends it. */
  const runLeaveGuards = async (action: Action): Promise<void> => {
    if (isRunning) return;
    isRunning = true;
    try {
      const asked = [...guards];
      for (const guard of asked) if (!guards.has(guard) || !(await guard())) return;
      if (guards.size !== asked.length || !asked.every(guard => guards.has(guard))) return;
      await action();
    } finally {
      isRunning = false;
    }
  };

  return {
    addLeaveGuard: register(guards),
    onLeaveGuardPrompt: register(promptListeners),
    addLeaveTask: register(tasks),

    /** A guard says that it is asking the user now. */
    announceLeaveGuard(): void {
      for (const listener of [...promptListeners])
        try {
          listener();
        } catch {
          // The question is on screen either way.
        }
    },

    runLeaveGuards,

    leaveWithGuards: (action: Action, stillValid: () => boolean = () => true): Promise<void> =>
      runLeaveGuards(async () => {
        if (!stillValid()) return;
        for (const task of [...tasks]) {
          if (!tasks.has(task)) continue;
          if ((await task()) === false || !stillValid()) return;
        }
        await action();
      }),

    /** Finishes all work, for a window that closes whatever the outcome. */
    async runLeaveTasks(): Promise<void> {
      for (const task of [...tasks])
        if (tasks.has(task))
          try {
            await task();
          } catch {
            // The window goes; the next task still gets its turn.
          }
    },
  };
}

export const {
  addLeaveGuard,
  onLeaveGuardPrompt,
  announceLeaveGuard,
  addLeaveTask,
  runLeaveGuards,
  leaveWithGuards,
  runLeaveTasks,
} = createLeaveGuards();
