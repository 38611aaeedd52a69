import {parseArgs} from "node:util";
import type {Git} from "../git.ts";
import {addHooks, removeHooks} from "../hooks/agent-hooks.ts";
import {lastPublishing} from "../publishing/background.ts";
import {connectedRepository} from "../repository.ts";

export async function hooks(git: Git, args: string[]): Promise<void> {
  const {remove} = parseArgs({args, options: {remove: {type: "boolean"}}}).values;
  if (remove) {
    await removeHooks();
    console.log('The agent hooks were taken out. Connecting a folder, or "tobble hooks", adds them again.');
    return;
  }
  await connectedRepository(git);
  console.log((await addHooks()) ?? "The agent hooks are set up.");
  const last = await lastPublishing(git);
  if (last) console.log(`Last publishing, ${last.time.toLocaleString()}: ${last.outcome}`);
}
