/** Stops waiting after `ms` and rejects with `message`. The work itself is not cancelled. */
export function withTimeout<Result>(work: Promise<Result>, ms: number, message: string): Promise<Result> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(message)), ms);
    work.finally(() => clearTimeout(timer)).then(resolve, reject);
  });
}
