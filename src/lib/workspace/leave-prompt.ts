import {announceLeaveGuard} from "../app/leaving/leave-guards.ts";
import {createStore, type ReadableStore} from "../state/store.ts";

/** The question that a pane's leave guard asks about an unsaved draft. */
export interface LeavePrompt {
  readonly isOpen: ReadableStore<boolean>;
  /** Resolves to whether the user may leave. A second question while one is open resolves to false. */
  readonly ask: () => Promise<boolean>;
  readonly answer: (mayLeave: boolean) => void;
}

export function createLeavePrompt(): LeavePrompt {
  const isOpen = createStore(false);
  let resolveAnswer: ((mayLeave: boolean) => void) | undefined;
  return {
    isOpen,
    async ask() {
      if (isOpen.get()) return false;
      announceLeaveGuard();
      isOpen.set(true);
      return new Promise(resolve => {
        resolveAnswer = resolve;
      });
    },
    answer(mayLeave) {
      isOpen.set(false);
      resolveAnswer?.(mayLeave);
    },
  };
}
