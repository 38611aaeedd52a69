/** Runs that build a project from `../samples`, introduce one bug, and fix it when a test catches it. */
import {readdir, readFile} from "node:fs/promises";
import {join} from "node:path";
import type {Script} from "../script.ts";

/**
 * One scripted run as plain data, which `playBuild` turns into a `Script`. The sample holds the
 * corrected code, so the bug exists only in what the run writes first.
 */
interface Build {
  /** A folder in `samples/`. It holds the corrected version. */
  readonly sample: string;
  readonly opening: string;
  /**
   * `right` must occur verbatim in the sample file at `path`, or the replacement in `playBuild`
   * changes nothing and the run has no bug to edit. A string pattern replaces only its first
   * occurrence, so `right` should be specific. A `$` in `wrong` could be read as a replacement
   * pattern.
   */
  readonly bug: {readonly path: string; readonly wrong: string; readonly right: string};
  /** The first test is the one that the bug fails. */
  readonly tests: readonly [string, ...string[]];
  /**
   * The line under the assertion error, with the actual value first, as in `2 !== 1`.
   */
  readonly mismatch: string;
  readonly diagnosis: string;
  readonly summary: string;
  /**
   * Maps a path to its purpose. Rows of the closing table follow the order of the keys, and
   * nothing compares them with the sample folder.
   */
  readonly files: Readonly<Record<string, string>>;
  readonly closing: string;
}

/**
 * Reads the files in parallel. `Promise.all` keeps the order of its input, so the map iterates in
 * sorted path order whichever read ends first. The folder must be flat, because `readdir` also
 * lists subfolders and `readFile` rejects on them.
 */
async function readSample(name: string): Promise<Map<string, string>> {
  const folder = join(import.meta.dirname, "..", "samples", name);
  const paths = (await readdir(folder)).toSorted();
  const read = async (path: string) => [path, await readFile(join(folder, path), "utf8")] as const;
  return new Map(await Promise.all(paths.map(read)));
}

/** Formatted like the report of `node --test`. */
function testReport({tests, mismatch}: Build, failures: 0 | 1): string {
  // With one failure only index 0 satisfies `index < failures`, so the first test gets the cross.
  // Three tests show 0.4, 0.5 and 0.6 ms.
  const results = tests.map((title, index) => `${index < failures ? "✖" : "✔"} ${title} (0.${4 + index}ms)`);
  const totals = [`ℹ tests ${tests.length}`, `ℹ pass ${tests.length - failures}`, `ℹ fail ${failures}`];
  // The empty first entry becomes a blank line between the totals and the error.
  const error = [
    "",
    `✖ ${tests[0]}`,
    "  AssertionError: Expected values to be strictly equal:",
    "",
    `  ${mismatch}`,
  ];
  return [...results, ...totals, ...(failures ? error : [])].join("\n");
}

/**
 * Nothing runs until the returned generator is consumed, and each run reads the sample again. Both
 * test results are composed by `testReport` and handed to `bash`, so they stay the same whatever
 * the written files contain.
 */
function playBuild(build: Build): Script {
  const {bug} = build;
  return async function* ({say, listFiles, read, write, edit, bash}) {
    yield* say(build.opening);
    yield {activity: "Reading the project"};
    // Reads at most three files, and none in an empty project.
    const existing = yield* listFiles();
    for (const path of existing.slice(0, 3)) yield* read(path);

    yield {activity: "Writing the files"};
    const sample = await readSample(build.sample);
    // The page goes last, so that the preview never shows it unstyled.
    const isPage = (path: string) => Number(path === "index.html");
    // The sort is stable, so files other than the page keep their alphabetical order: `app.js`,
    // `index.html`, `streak.js` becomes `app.js`, `streak.js`, `index.html`.
    for (const [path, content] of [...sample].toSorted(([a], [b]) => isPage(a) - isPage(b)))
      yield* write(path, path === bug.path ? content.replace(bug.right, bug.wrong) : content);

    // Derives the test file from the buggy one: `waitlist.js` gives `waitlist.test.js`.
    const command = `node --test ${bug.path.replace(".js", ".test.js")}`;
    yield {activity: "Running the tests"};
    yield* bash(command, 1400, {exitCode: 1, output: testReport(build, 1)});
    yield {activity: "Fixing the failing test"};
    yield* say(build.diagnosis);
    yield* read(bug.path);
    // Reverses the replacement made while writing, which brings the file back to the text of the
    // sample.
    yield* edit(bug.path, bug.wrong, bug.right);
    yield {activity: "Running the tests again"};
    yield* bash(command, 1200, {output: testReport(build, 0)});

    yield {activity: null};
    yield* say(build.summary);
    // A `|` in a purpose would split its cell and break the row.
    const rows = Object.entries(build.files).map(([path, purpose]) => `| \`${path}\` | ${purpose} |`);
    yield* say(["| File | Purpose |", "| --- | --- |", ...rows].join("\n"));
    yield* say(`The tests pass after this fix in \`${bug.path}\`:`);
    yield* say(`\`\`\`js\n// Before\n${bug.wrong}\n\n// After\n${bug.right}\n\`\`\``);
    yield* say(build.closing);
  };
}

/**
 * Without `toLowerCase`, `Ada@…` and `ada@…` remain two different strings, so the list grows to 2
 * where the test expects 1.
 */
export const buildLandingPage = playBuild({
  sample: "landing-page",
  opening:
    "I’ll check what is already here, then build a page with a headline, three benefits and a waiting list.",
  bug: {
    path: "waitlist.js",
    wrong: "const address = email.trim();",
    right: "const address = email.trim().toLowerCase();",
  },
  tests: ["an address joins only once", "a new address joins at the end", "rejects text that is no address"],
  mismatch: "2 !== 1",
  diagnosis:
    "One test fails: the same address joins twice when its capitals differ. I’ll normalize it first.",
  summary: "The landing page is ready in the preview. I used **Tidepool** as a placeholder name.",
  files: {
    "index.html": "Headline, benefits and sign-up field",
    "style.css": "Colours, type and responsive layout",
    "waitlist.js": "Validates addresses and skips duplicates",
    "waitlist.test.js": "Tests for the waiting list",
  },
  closing: "Addresses are kept in memory only, so the next step is to decide where to store them.",
});

/**
 * The last entry of `days` is today. For `[true, true, false]` the wrong line keeps the unmarked
 * day, and counting back from it gives 0. The right line drops it and leaves two marked days,
 * hence `0 !== 2`.
 */
export const buildHabitTracker = playBuild({
  sample: "habit-tracker",
  opening:
    "I’ll check what is already here, then build a week view with one row per habit and a streak count.",
  bug: {
    path: "streak.js",
    wrong: "const finished = days;",
    right: "const finished = days.at(-1) ? days : days.slice(0, -1);",
  },
  tests: [
    "today does not break a streak until it is over",
    "counts back from today",
    "a missed day resets it",
  ],
  mismatch: "0 !== 2",
  diagnosis:
    "One test fails: a streak drops to zero each morning, before there was a chance to keep it. I’ll fix that.",
  summary: "The habit tracker is ready in the preview. Select a day to mark it, or add a habit of your own.",
  files: {
    "index.html": "The week view",
    "style.css": "Colours, type and responsive layout",
    "app.js": "Renders the habits and handles input",
    "streak.js": "Counts consecutive days",
    "streak.test.js": "Tests for the streak",
  },
  closing: "Habits reset when the page reloads, so the next step is to save them.",
});

/**
 * With dependencies ending at 3 and 5, the wrong line starts the work at 3 and the right one at 5.
 * Without any ends `Math.min()` is `Infinity`, which explains the mismatch, while `Math.max(0)`
 * gives 0.
 */
export const planFirstVersion = playBuild({
  sample: "roadmap",
  opening:
    "I’ll check what is already here, then write a plan and turn it into a roadmap that the team can share.",
  bug: {
    path: "schedule.js",
    wrong: "const start = Math.min(...ends);",
    right: "const start = Math.max(0, ...ends);",
  },
  tests: ["work starts when its last dependency ends", "work keeps its duration"],
  mismatch: "Infinity !== 3",
  diagnosis:
    "One test fails: work is scheduled after its earliest dependency instead of its latest. I’ll fix that.",
  summary: "The first version takes **six weeks** and does one thing well. Its roadmap is in the preview.",
  files: {
    "plan.md": "Goal, scope and open questions",
    "index.html": "The roadmap",
    "style.css": "Colours, type and responsive layout",
    "schedule.js": "Orders the work by its dependencies",
    "schedule.test.js": "Tests for the schedule",
  },
  closing: "The estimates are guesses. Change one in `index.html` and the roadmap follows.",
});
