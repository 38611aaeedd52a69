import type {Turns} from "../git-project/turns.ts";

/** Long work that can pause at every `yield`, so that the event loop need not wait for its end. */
export type Steps<Result = void> = Generator<undefined, Result, undefined>;

export function finishAtOnce<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/** Does the work in turns. `check` is asked at every step and ends the work by throwing. */
export async function finishInTurns<Result>(
  steps: Steps<Result>,
  turns: Turns,
  check: () => void,
): Promise<Result> {
  for (;;) {
    check();
    const step = steps.next();
    if (step.done) return step.value;
    if (turns.isOver()) await turns.next();
  }
}
