/** "spent": the switch has happened, and further presses wait for the key to be released. */
type Phase = "idle" | "cycling" | "spent";

/**
 * Ctrl+Tab through the projects used last. With the rail on screen (`holding`) the presses move a highlight and the
 * release chooses; without it the first press chooses at once.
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

    /** Answers a project to switch to at once. */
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

    /** Ends the cycle and answers the highlighted project. */
    release(): string | null {
      const chosen = highlighted();
      reset();
      return chosen;
    },

    cancel: reset,
  };
}

export type RecentCycle = ReturnType<typeof createRecentCycle>;
