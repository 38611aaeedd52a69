import {createContext, Script} from "node:vm";

const scope: {work?: () => unknown} = {};
const context = createContext(scope);
const script = new Script("work()");

/**
 * Runs synchronous work and throws if it takes too long. Unlike a timer, this also interrupts a loop or the search of a
 * regular expression. Interrupted work does not run its `finally` blocks.
 */
export function runWithTimeLimit<Result>(timeout: number, work: () => Result): Result {
  let result: {readonly value: Result} | undefined;
  scope.work = () => {
    result = {value: work()};
  };
  script.runInContext(context, {timeout});
  if (result === undefined) throw new Error("The work ended without a result.");
  return result.value;
}
