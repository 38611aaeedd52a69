/*
 * Runs the real dictation helper in a separate process while a script plays the recognizer and
 * microphone. Imported, the module writes a shell wrapper that launches this same module;
 * launched, it loads the script and runs the helper with the wrapper's remaining arguments. The
 * two processes meet only through files in the helper's folder: the script goes in and process ids
 * come out.
 */
import {appendFileSync, readFileSync, writeFileSync} from "node:fs";
import {dirname, join} from "node:path";
import {runHelper} from "#native/dictation/run-helper.ts";
import {shellQuote} from "#shared/text/shell-quote.ts";
import {createScriptedPlatform, type SpeechScript} from "./scripted-platform.ts";

const FAULTS = {
  crash: () => process.kill(process.pid, "SIGKILL"),
  // The empty listener removes SIGTERM's default exit, and the wait then blocks the whole thread
  // for up to 60 seconds, so a polite request to stop has no effect.
  hang() {
    process.on("SIGTERM", () => {});
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 60_000);
  },
  flood: () => process.stdout.write("x".repeat(200_000)),
  garbage: () => process.stdout.write("Segmentation fault\n"),
};

export interface HelperScript extends SpeechScript {
  /** Occurs after the first word. */
  readonly fault?: keyof typeof FAULTS;
}

const filesIn = (folder: string) => ({script: join(folder, "script.json"), pids: join(folder, "recordings")});

/** Writes an executable at `helperPath` that runs the real helper on a scripted recognizer. */
export function installScriptedHelper(helperPath: string, script: HelperScript) {
  const files = filesIn(dirname(helperPath));
  const command = [process.execPath, import.meta.filename, dirname(helperPath)].map(shellQuote).join(" ");
  // `exec` replaces the shell, so the helper keeps the process id its caller knows and receives
  // signals directly.
  writeFileSync(helperPath, `#!/bin/sh\nexec ${command} "$@"\n`, {mode: 0o755});
  // Emptied here so that `recordings()` can read it before a helper has run.
  writeFileSync(files.pids, "");

  /** Applies from the next dictation on. */
  const play = (next: HelperScript) => writeFileSync(files.script, JSON.stringify(next));
  play(script);
  return {
    play,
    /** The process id of each helper that has opened the microphone. */
    recordings: () => (readFileSync(files.pids, "utf8").match(/\d+/g) ?? []).map(Number),
  };
}

if (import.meta.main) {
  const [folder = ".", ...args] = process.argv.slice(2);
  const files = filesIn(folder);
  const script: HelperScript = JSON.parse(readFileSync(files.script, "utf8"));
  const platform = createScriptedPlatform(script, event => {
    if (event === "microphone on") appendFileSync(files.pids, `${process.pid}\n`);
    // The platform reports a word after handing its update to the helper, so the fault strikes
    // with that word already delivered.
    if (event === "word" && script.fault) FAULTS[script.fault]();
  });
  await runHelper(platform, args);
}
