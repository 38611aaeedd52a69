/** Returns a function that runs tasks one at a time, in call order. A task that fails does not block the next. */
export function createSerialQueue() {
  let last: Promise<unknown> = Promise.resolve();
  return <Result>(task: () => Result | Promise<Result>): Promise<Result> => {
    const result = last.then(task);
    last = result.catch(() => {
      // The caller receives the failure.
    });
    return result;
  };
}
