/** Runs one interface update and kills itself just before a given file operation. The job arrives on stdin. */
import {createHook} from "node:async_hooks";
import {buffer} from "node:stream/consumers";
import {deserialize} from "node:v8";
import type {InterfacePackage} from "#scripts/release/interface-package.ts";
import {installedUpdater, serving} from "#shell/updates/testing/releases.ts";

export interface InterruptedUpdate {
  readonly directory: string;
  readonly keys: readonly unknown[];
  readonly published: InterfacePackage;
  /** What follows the apply. */
  readonly ending: "markHealthy" | "markFailed" | "useBuiltIn";
  /** Counts from 1. */
  readonly killAt: number;
}

const {directory, keys, published, ending, killAt}: InterruptedUpdate = deserialize(
  await buffer(process.stdin),
);
const updater = installedUpdater({directory, keys, fetch: serving(published)});
await updater.initialize();

let operations = 0;
createHook({
  init(_id, type) {
    if (type.startsWith("FSREQ") && ++operations === killAt) process.kill(process.pid, "SIGKILL");
  },
}).enable();

await updater.check();
if (!(await updater.apply())) throw new Error("The update was not applied.");
await updater[ending](published.manifest.version);
console.log(String(operations));
