/** The Tobble CLI. The build bundles it into `dist/tobble/bin/tobble.mjs`, which the app runs as a child process. */
import "../disable-asar.ts"; // Before any module that could use `fs`.

import {errnoCode} from "#shared/files/errno.ts";
import {connect} from "../commands/connect.ts";
import {disconnect} from "../commands/disconnect.ts";
import {hook} from "../commands/hook.ts";
import {hooks} from "../commands/hooks.ts";
import {knowledge} from "../commands/knowledge.ts";
import {refresh} from "../commands/refresh.ts";
import {asFailure, Failure} from "../failure.ts";
import {installFiles} from "../fast-forward/fast-forward.ts";
import {createGit, type Git} from "../git.ts";
import {checkPrivacy, publish} from "../publishing/background.ts";

const USAGE = `Usage: tobble <command>

  connect --project <id>   connect this checkout to a Lumora project
  disconnect               stop keeping this checkout up to date, and remove its work from GitHub
  refresh [--json]         fetch the default branch and fast-forward it if that is safe
  hooks [--remove]         set up the hooks of Claude Code and Codex, or take them out
  knowledge [--tool codex|claude|external] [--session <id>] [<json>]
                           send an operation, by default from standard input, to the project's Knowledge`;

const BAD_USAGE = "Unknown command or argument. Run tobble --help for the usage.";

type Command = (git: Git, args: string[], signal: AbortSignal) => Promise<void>;

const COMMANDS = new Map<string, Command>([
  ["connect", connect],
  ["disconnect", disconnect],
  ["refresh", refresh],
  ["hooks", hooks],
  ["knowledge", knowledge],
  // Started by refresh.
  ["install-update", installFiles],
  // Called by agents' hooks.
  ["hook", hook],
  // Started in the background.
  ["publish", publish],
  ["check-privacy", checkPrivacy],
  ["--help", async () => console.log(USAGE)],
]);

// Unwinding instead of exiting stops Git and releases the connect lock.
const termination = new AbortController();
for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"]) process.on(signal, () => termination.abort());

const [name = "--help", ...args] = process.argv.slice(2);
try {
  const command = COMMANDS.get(name);
  if (!command) throw new Failure("usage", BAD_USAGE);
  await command(createGit(termination.signal), args, termination.signal);
} catch (error) {
  const failure = errnoCode(error)?.startsWith("ERR_PARSE_ARGS")
    ? new Failure("usage", BAD_USAGE)
    : asFailure(error);
  console.error(`tobble: ${failure.message}`);
  process.exitCode = failure.exitCode;
}
