import {spawn} from "node:child_process";
import {existsSync} from "node:fs";
import {mkdir, readFile, rm, stat, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {removePrivateFolder} from "#shared/files/plain-files.ts";
import {asFailure} from "../failure.ts";
import {type Checkout, locateCheckout} from "../fast-forward/checkout.ts";
import {createGit, type Git} from "../git.ts";
import {isAgent} from "../hooks/agent-hooks.ts";
import {takeLock} from "../lock-file.ts";
import {connectedRepository} from "../repository.ts";
import {publishWork} from "./publish.ts";

const MAX_RUN_MS = 30 * 60_000;

/** Publishes the current directory's checkout in a process that outlives this one and its group. */
export function startPublishing(agent = ""): void {
  const [, program = ""] = process.argv;
  // Credentials that need a dialog would interrupt the user after every turn.
  const quiet = {GIT_ASKPASS: "", SSH_ASKPASS_REQUIRE: "never", GCM_INTERACTIVE: "never"};
  const env = {...process.env, ...quiet};
  spawn(process.execPath, [program, "publish", agent], {detached: true, stdio: "ignore", env})
    .on("error", () => {}) // The next turn tries again.
    .unref();
}

/**
 * The process that `startPublishing` starts. One run at a time publishes a checkout. A request made during a run causes
 * another pass, so the latest state is always published.
 */
export async function publish(git: Git, [agent = ""]: string[], termination: AbortSignal): Promise<void> {
  await connectedRepository(git);
  const checkout = await locateCheckout(git);
  process.chdir(checkout.topLevel);
  const state = stateFiles(checkout);
  const signal = AbortSignal.any([termination, AbortSignal.timeout(MAX_RUN_MS)]);
  await mkdir(state.folder, {recursive: true});
  await writeFile(state.request, agent);

  // Checked again after the lock is released: another run may have found it taken and left its request to this one.
  while (existsSync(state.request) && !signal.aborted) {
    await using lock = await takeLock(state.lock, 2 * MAX_RUN_MS);
    if (!lock) return;
    // The previous holder may have taken the request.
    if (!existsSync(state.request)) continue;
    const requester = await readFile(state.request, "utf8");
    await rm(state.request);
    await writeFile(state.result, await publishOnce(checkout, requester, signal));
  }
}

async function publishOnce(checkout: Checkout, requester: string, signal: AbortSignal): Promise<string> {
  const git = createGit(signal);
  try {
    const stateFolder = stateFiles(checkout).folder;
    const agent = isAgent(requester) ? requester : undefined;
    const isNew = await publishWork({git, checkout, stateFolder, agent, signal});
    return isNew ? "Published." : "Nothing new to publish.";
  } catch (error) {
    return asFailure(error).message;
  }
}

/** Returns the outcome of the last run and when it ended, if there was one. */
export async function lastPublishing(git: Git): Promise<{time: Date; outcome: string} | undefined> {
  const {result} = stateFiles(await locateCheckout(git));
  if (!existsSync(result)) return undefined;
  return {time: (await stat(result)).mtime, outcome: await readFile(result, "utf8")};
}

/** Removes everything that publishing keeps in the Git folder. */
export async function removePublishingState(git: Git): Promise<void> {
  await removePrivateFolder(stateFiles(await locateCheckout(git)).folder);
}

/** Below the worktree's own Git folder, because each worktree is published separately. */
function stateFiles({gitDir}: Checkout) {
  const folder = join(gitDir, "tobble");
  return {
    folder,
    lock: join(folder, "lock"),
    /** Names the agent. Exists until a run begins to publish. */
    request: join(folder, "request"),
    result: join(folder, "result"),
  };
}
