/** Runs that exercise edge cases: a conflict, a failure and a very long reply. */
import {collaboration} from "#standins/service/workspace/collaboration.ts";
import {conflicts} from "#standins/service/workspace/conflicts.ts";
import type {Actor, Steps} from "../script.ts";

const DEFAULT_SECTIONS = 30;
const MAX_SECTIONS = 1000;

const NOTES = "# Launch notes\n\nWe launch on Friday, to the waiting list only.\n";
const REVISED_NOTES = "# Launch notes\n\nWe launch on Monday, to everyone.\n\n- Announce it by e-mail\n";

/** The argument names the file. */
export async function* reportConflict({core, run, say, read, tool}: Actor, argument: string): Steps {
  // Accepts segments of word characters and hyphens with a single extension, such as
  // `docs/plan.md`. An empty argument, `../plan.md` and `a.test.js` do not match and fall back to
  // `launch.md`.
  const path = /^[\w-]+(?:\/[\w-]+)*\.\w+$/.test(argument) ? argument : "launch.md";
  const documents = collaboration(core);
  // Creates the notes only if the file is missing, so the content of an existing file becomes one
  // side of the conflict.
  if (!(path in (await documents.readFiles(run.room)))) await documents.writeFile(run.room, path, NOTES);
  yield* read(path);
  // This tool call reports a conflict instead of writing the file. The revised text is kept as the
  // incoming version, and the document stays as it was until someone chooses.
  yield* tool({name: "write", subject: path, input: {path, content: REVISED_NOTES}, ms: 800}, async () => {
    await conflicts(core).report(run.room, run.prompt.authorName ?? "", path, REVISED_NOTES);
    return {output: `${path} changed after it was read. Both versions were kept.`};
  });
  yield* say(`Someone changed \`${path}\` while I was editing it. Review the two versions and choose one.`);
}

/**
 * The non-zero exit code does not end the run, as the failing tests in `playBuild` also show. The
 * `throw` at the end does.
 */
export async function* fail({say, bash}: Actor): Steps {
  yield* say("I’ll install the dependencies first.");
  yield* bash("npm install", 1800, {
    exitCode: 1,
    stderr:
      "npm error code ENOSPC\nnpm error syscall write\nnpm error nospc ENOSPC: no space left on device, write",
  });
  throw new Error("The /fail command always fails.");
}

/**
 * `writeAtLength` cycles through these, so adding a topic changes which sections repeat.
 */
const TOPICS = [
  ["Start with one user", "Pick one person with one problem, and watch them solve it the way they do today."],
  ["Ship something small", "A version that is in use teaches more in a day than a plan does in a month."],
  ["Name things well", "A good name saves every later reader from opening the function to see what it does."],
  ["Test what can break", "A test earns its place by failing when something that matters has gone wrong."],
  [
    "Measure before tuning",
    "The slow part is rarely where anyone expected, so profile the real program first.",
  ],
] as const;

/** The argument is the number of sections, each about 500 characters. */
export async function* writeAtLength({say}: Actor, argument: string): Steps {
  // Only digits count as a number: `5000` is capped at 1000, while `-5`, `2.5` and an empty
  // argument give 30. `0` is accepted and leaves just the introduction and the last line.
  const count = /^\d+$/.test(argument) ? Math.min(Number(argument), MAX_SECTIONS) : DEFAULT_SECTIONS;
  yield* say(`Here is a field guide in ${count} sections. Steer me, queue a request or stop me at any time.`);
  for (let number = 1; number <= count; number += 1) {
    // Section 1 takes index 0, section 5 index 4, and section 6 starts over at 0. The remainder
    // never leaves the array, so the fallback only satisfies the type checker.
    const [title, advice] = TOPICS[(number - 1) % TOPICS.length] ?? TOPICS[0];
    yield* say(
      `## ${number}. ${title}\n\n${advice} Small steps, checked one by one, go further than a leap, because each ` +
        "of them can be understood, reviewed and undone on its own.\n\n" +
        "- Write down what you expect to happen.\n- Make the **smallest** change that could show it.\n" +
        "- Compare the result with your note, and keep what you learned.",
      5,
    );
    // Adds a code block after each third section, ten of them in the default 30.
    if (number % 3 === 0)
      yield* say(
        `\`\`\`ts\nconst step${number} = await measure(() => build({section: ${number}}));\n` +
          `if (!step${number}.ok) throw new Error("Section ${number} needs another look.");\n\`\`\``,
        5,
      );
  }
  yield* say("That is the whole guide.");
}
