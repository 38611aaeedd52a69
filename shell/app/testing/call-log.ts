/** Records calls to fakes in order. A call whose name is in `failing` throws. */
export function createCallLog() {
  const calls: string[] = [];
  const failing = new Set<string>();
  function record(name: string): void {
    calls.push(name);
    if (failing.has(name)) throw new Error(`${name} failed`);
  }
  return {
    record,
    /** Returns an async fake that records `name`. */
    recorder: (name: string) => async () => record(name),
    failing,
    /** Returns the calls so far and clears the log. */
    taken: () => calls.splice(0),
  };
}
