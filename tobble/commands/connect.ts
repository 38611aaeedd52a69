import {parseArgs} from "node:util";
import {PROJECT_ID} from "#shell/tobble/github-remote.ts";
import {lockConnect} from "../connect-lock.ts";
import {Failure} from "../failure.ts";
import type {Git} from "../git.ts";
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
const NO_HOOKS = "Warning: Agent hooks are not set up, so work in progress is not pushed automatically.";

export async function connect(git: Git, args: string[]): Promise<void> {
  const {project} = parseArgs({args, options: {project: {type: "string"}}}).values;
  if (!project || !PROJECT_ID.test(project)) throw new Failure("usage", "Pass a valid id with --project.");

  await using _lock = await lockConnect(await commonDirOf(git));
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
