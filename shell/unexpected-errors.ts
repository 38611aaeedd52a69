import {redactSecrets, stripControl} from "#shared/project-history.ts";

/** Also ends a cycle of causes. */
const MAX_CAUSES = 5;
/** The first frame is often a helper that builds the error. */
const MAX_FRAMES = 3;

let isReporting = false;

/** For development runs. Otherwise `reportUnexpected` writes nothing. */
export function enableErrorReports(): void {
  isReporting = true;
}

/**
 * Writes one line to stderr for an error of which the user only sees a generic sentence. It must not contain what a
 * child process printed.
 */
export function reportUnexpected(activity: string, error: unknown): void {
  if (isReporting) console.error(`${activity}: ${errorLine(error)}`);
}

/** The error and its causes on one line, each with the place that threw it, and without their other fields. */
export function errorLine(error: unknown): string {
  const chain: string[] = [];
  let cause = error;
  while (cause instanceof Error && chain.length < MAX_CAUSES) {
    const frames = cause.stack?.match(/(?<=\n\s+)at .+/g) ?? [];
    chain.push([`${cause.name}: ${cause.message}`, ...frames.slice(0, MAX_FRAMES)].join(" "));
    cause = cause.cause;
  }
  if (typeof cause === "string") chain.push(cause);
  return redactSecrets(stripControl(chain.join(", caused by "))).replace(/\s+/g, " ");
}
