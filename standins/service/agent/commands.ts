/*
 * Maps a user's message to the script that plays the reply. `findCommand` first compares the
 * message's first word with the names in `COMMANDS`, then the whole message with their phrases,
 * and the earliest entry that matches wins. An entry in the table is therefore enough to make a
 * command both recognised and listed. Scripts wrapped in `withSharedFiles` are replaced by an
 * explanation if the project has a repository.
 */
import {type Script, withSharedFiles} from "./script.ts";
import {buildHabitTracker, buildLandingPage, planFirstVersion} from "./scripts/builds.ts";
import {delegateReview} from "./scripts/delegation.ts";
import {askOneQuestion, askSeveralQuestions, requestSignIn} from "./scripts/interactions.ts";
import {remember} from "./scripts/knowledge.ts";
import {readLocalFile} from "./scripts/local-file.ts";
import {fail, reportConflict, writeAtLength} from "./scripts/mishaps.ts";

export interface Command {
  /** Must be the first word of the message. */
  readonly name: `/${string}`;
  readonly description: string;
  /** Messages that trigger it too: a start suggestion's label, and the text that it inserts. */
  readonly phrases?: readonly string[];
  readonly script: Script;
}

/** The default reply lists these in order. */
export const COMMANDS: readonly Command[] = [
  {
    name: "/landing",
    description: "Builds a landing page, with a test that fails and gets fixed",
    phrases: ["Build a landing page", "Build a landing page for our idea"],
    script: withSharedFiles(buildLandingPage),
  },
  {
    name: "/habits",
    description: "Builds a habit tracker that works in the preview",
    phrases: ["Create a habit tracker", "Help us build a tiny habit tracker"],
    script: withSharedFiles(buildHabitTracker),
  },
  {
    name: "/plan",
    description: "Plans a first version and builds its roadmap",
    phrases: ["Plan a first version", "Plan the first version of our product"],
    script: withSharedFiles(planFirstVersion),
  },
  {name: "/agents", description: "Delegates to parallel and nested sub-agents", script: delegateReview},
  {name: "/question", description: "Asks you to choose one answer", script: askOneQuestion},
  {
    name: "/questions",
    description: "Asks for several choices and a written answer",
    script: askSeveralQuestions,
  },
  {name: "/sign-in", description: "Hands you its browser for a sign-in", script: requestSignIn},
  {name: "/remember", description: "Saves a note in the project’s knowledge", script: remember},
  {name: "/local", description: "Reads the file you name from your computer", script: readLocalFile},
  {
    name: "/conflict",
    description: "Makes a change that conflicts with yours",
    script: withSharedFiles(reportConflict),
  },
  {name: "/fail", description: "Fails in the middle of a run", script: fail},
  {name: "/long", description: "Writes at length, so you can steer, queue or stop", script: writeAtLength},
];

/** Matches whole words only, so that ordinary sentences never trigger a command. */
export function findCommand(
  message: string,
): {readonly command: Command; readonly argument: string} | undefined {
  const text = message.trim();
  const [firstWord = ""] = text.split(/\s/, 1);
  // Only the typed word is lowercased, so names in the table must be lowercase already.
  const named = COMMANDS.find(({name}) => name === firstWord.toLowerCase());
  // The argument keeps its case and inner spacing: “/Local Notes.txt” runs `/local` with
  // “Notes.txt”.
  if (named) return {command: named, argument: text.slice(firstWord.length).trim()};
  // Drops one final full stop or exclamation mark, so “Plan a first version!” runs `/plan`, while
  // “Plan a first version, please” matches nothing. A phrase in the table that itself ended in a
  // full stop would not match its own text.
  const sentence = text.replace(/[.!]$/, "").toLowerCase();
  const suggested = COMMANDS.find(({phrases}) => phrases?.some(phrase => phrase.toLowerCase() === sentence));
  // The phrase took up the whole message, so nothing is left for an argument.
  return suggested && {command: suggested, argument: ""};
}
