import {BaseSequencer, type TestSpecification} from "vitest/node";

/** Files that take about a minute or more, by path prefix. */
const SLOW_FILES = [
  "shell/github/preparation/",
  "shell/complete-export/",
  "shell/local-projects/snapshot/",
  "standins/runtime/",
  "tobble/commands/",
  "e2e/local-import",
  "e2e/update",
  "e2e/sign-in-desktop",
  "e2e/github",
];

const isSlow = ({moduleId, project}: TestSpecification) =>
  SLOW_FILES.some(prefix => moduleId.startsWith(`${project.config.root}/${prefix}`));

const rank = (file: TestSpecification) => (file.project.name === "journeys" ? 2 : 0) + (isSlow(file) ? 0 : 1);

/**
 * Starts the journeys after the unit tests, and slow files first within each, so that the run does not end with
 * one long file and idle cores. Vitest does the latter itself only once it has timings from an earlier run.
 */
export class SlowFirstSequencer extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    return (await super.sort(files)).toSorted((a, b) => rank(a) - rank(b));
  }
}
