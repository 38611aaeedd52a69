import type {Turns} from "../git-project/turns.ts";

/** Long work that can pause at every `yield`, so that the event loop need not wait for its end. */
export type Steps<Result = void> = Generator<undefined, Result, undefined>;

export function finishAtOnce<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/** Steps are short: looking at the clock after each would take longer than many of them. */
const STEPS_AT_ONCE = 16;

/** Does the work in turns. `check` is asked again and again, and ends the work by throwing. */
export async function finishInTurns<Result>(
  steps: Steps<Result>,
  turns: Turns,
  check: () => void,
): Promise<Result> {
  for (;;) {
    check();
    for (let count = 0; count < STEPS_AT_ONCE; count++) {
      const step = steps.next();
      if (step.done) return step.value;
    }
    if (turns.isOver()) await turns.next();
  }
}
