import type {SessionBundle} from "#shared/service/records.ts";

/**
 * "shown": another window holds the project and was focused. "cancelled": the user stayed or the account changed.
 * "superseded": a newer switch or a cancel won the race.
 */
export type SwitchResult = "shown" | "switched" | "cancelled" | "superseded" | "failed";

export interface ProjectSwitcherOptions {
  /** The project being opened, or null when none is. */
  readonly loading: (projectId: string | null) => void;
  readonly shownElsewhere?: (projectId: string) => boolean;
  readonly show?: (projectId: string) => unknown;
  readonly open: (projectId: string, signal: AbortSignal) => Promise<SessionBundle>;
  /** Runs the leave guards, then the action, unless a guard refuses or the predicate turns false. */
  readonly navigate: (action: () => Promise<void>, isValid: () => boolean) => Promise<unknown>;
  /** Claims a project for this window; false when another window holds it. */
  readonly claim?: (projectId: string | null) => Promise<boolean>;
  readonly current?: () => string | null;
  /** The account has not changed since the switch started. */
  readonly stillValid?: () => boolean;
  readonly commit: (session: SessionBundle, projectId: string) => unknown;
  readonly failed: (projectId: string, error: unknown) => void;
}

/** Switches a window between projects. The latest switch wins at every await. */
export function createProjectSwitcher(options: ProjectSwitcherOptions) {
  const {loading, claim, stillValid = () => true} = options;
  let generation = 0;
  let pending: AbortController | undefined;

  const supersede = () => {
    pending?.abort();
    pending = undefined;
    return ++generation;
  };

  /** Releases a project that was claimed but never shown. */
  const undoClaim = async () => {
    try {
      await claim?.(options.current?.() ?? null);
    } catch {
      // The shell releases the claim when the window closes.
    }
  };

  return {
    async switchTo(projectId: string): Promise<SwitchResult> {
      const started = supersede();
      const isCurrent = () => started === generation;
      if (options.shownElsewhere?.(projectId)) {
        loading(null);
        options.show?.(projectId);
        return "shown";
      }

      const opening = new AbortController();
      pending = opening;
      const settle = () => {
        if (!isCurrent()) return;
        pending = undefined;
        loading(null);
      };
      const fail = (error: unknown): SwitchResult => {
        if (!isCurrent()) return "superseded";
        settle();
        options.failed(projectId, error);
        return "failed";
      };

      loading(projectId);
      let session: SessionBundle;
      try {
        session = await options.open(projectId, opening.signal);
      } catch (error) {
        return fail(error);
      }
      if (!isCurrent()) return "superseded";

      const isValid = () => isCurrent() && stillValid();
      let claimed: boolean | undefined;
      let isCommitted = false;
      const claimAndCommit = async () => {
        if (!isValid()) return;
        if (claim) {
          claimed = await claim(projectId);
          if (!claimed || !isValid()) return;
        }
        await options.commit(session, projectId);
        isCommitted = true;
      };
      let failure: {readonly error: unknown} | undefined;
      try {
        await options.navigate(claimAndCommit, isValid);
      } catch (error) {
        failure = {error};
      }
      if (claimed && !isCommitted) await undoClaim();
      if (failure) return fail(failure.error);
      const wasCurrent = isCurrent();
      settle();
      if (isCommitted) return "switched";
      if (!wasCurrent) return "superseded";
      return claimed === false ? "shown" : "cancelled";
    },

    cancel(): void {
      supersede();
      loading(null);
    },

    pending: (): boolean => pending !== undefined,
  };
}

/** @public */
export type ProjectSwitcher = ReturnType<typeof createProjectSwitcher>;
