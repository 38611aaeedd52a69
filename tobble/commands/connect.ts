import {join} from "node:path";
import {parseArgs} from "node:util";
import {PROJECT_ID} from "#shell/tobble/github-remote.ts";
import {Failure} from "../failure.ts";
import type {Git} from "../git.ts";
import {takeLock} from "../lock-file.ts";
import {listOrigin, timeoutFrom} from "../origin.ts";
import {
  assertGitHubOrigin,
  commonDirOf,
  connectedRepository,
  readProject,
  writeProject,
} from "../repository.ts";
import {unpushedCredentials} from "../unpushed-credentials.ts";

const MAX_LISTED_FILES = 5;
/** No connect runs this long. */
const MAX_LOCK_AGE_MS = 10 * 60_000;
const NO_HOOKS = "Warning: Agent hooks are not set up, so work in progress is not pushed automatically.";

export async function connect(git: Git, args: string[]): Promise<void> {
  const {project} = parseArgs({args, options: {project: {type: "string"}}}).values;
  if (!project || !PROJECT_ID.test(project)) throw new Failure("usage", "Pass a valid id with --project.");

  await using _lock = await lockConnect(git);
  const current = await readProject(git);
  if (current && current !== project)
    throw new Failure("refused", `This folder is already connected to project ${current}.`);
  await assertGitHubOrigin(git);
  const origin = await listOrigin(git, timeoutFrom("TOBBLE_CONNECT_TIMEOUT_SECONDS"));
  const credentials = await unpushedCredentials(git, origin.commits);
  if (credentials.length > 0) throw credentialRefusal(credentials);
  if (current !== project) await writeProject(git, project);
  console.log(`Connected to project ${project}.\n${NO_HOOKS}`);
}

async function lockConnect(git: Git): Promise<AsyncDisposable> {
  const file = join(await commonDirOf(git), "tobble-connect.lock");
  const lock = await takeLock(file, MAX_LOCK_AGE_MS).catch((cause: unknown) => {
    throw new Failure("refused", "This repository's Git folder could not be written.", {cause});
  });
  if (!lock) throw new Failure("busy", "Another tobble connect is already running.");
  return lock;
}

function credentialRefusal(files: readonly string[]): Failure {
  const listed = files.slice(0, MAX_LISTED_FILES).map(file => file.replaceAll(/\p{Cc}/gu, "?"));
  if (files.length > listed.length) listed.push(`... and ${files.length - listed.length} more`);
  const heading = "These files in your unpushed commits look like credentials:";
  return new Failure("refused", [heading, ...listed].join("\n  "));
}

export async function disconnect(git: Git, args: string[]): Promise<void> {
  parseArgs({args});
  const {project} = await connectedRepository(git);
  await writeProject(git, null);
  console.log(`Disconnected from project ${project}.`);
}

export async function hooks(git: Git, args: string[]): Promise<void> {
  parseArgs({args});
  await connectedRepository(git);
  console.log(NO_HOOKS);
}
