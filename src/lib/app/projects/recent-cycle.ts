/** "spent": the switch has happened; further presses are ignored until the key is released. */
type Phase = "idle" | "cycling" | "spent";

/**
 * Ctrl+Tab through recently used projects. With the rail visible (`holding`), presses move a highlight and releasing
 * selects; without it, the first press selects immediately.
 */
export function createRecentCycle() {
  let phase: Phase = "idle";
  let order: readonly string[] = [];
  let index = 0;

  const reset = () => {
    phase = "idle";
    order = [];
  };
  const highlighted = (): string | null => (phase === "cycling" ? (order[index] ?? null) : null);

  return {
    get active(): boolean {
      return phase === "cycling";
    },
    get highlighted(): string | null {
      return highlighted();
    },

    /** Returns a project to switch to immediately, if any. */
    press(
      direction: 1 | -1,
      projects: readonly string[],
      current: string | null,
      holding: boolean,
    ): string | null {
      if (phase === "spent") return null;
      if (phase === "cycling") {
        index = (index + direction + order.length) % order.length;
        return null;
      }
      const next = projects[0] === current ? 1 : 0;
      if (next >= projects.length) return null;
      const chosen = direction === 1 ? next : projects.length - 1;
      if (holding) {
        phase = "cycling";
        order = [...projects];
        index = chosen;
        return null;
      }
      phase = "spent";
      const project = projects[chosen] ?? null;
      return project === current ? null : project;
    },

    /** Ends the cycle and returns the highlighted project. */
    release(): string | null {
      const chosen = highlighted();
      reset();
      return chosen;
    },

    cancel: reset,
  };
}

/** @public */
export type RecentCycle = ReturnType<typeof createRecentCycle>;
