import {runProcess} from "#shared/processes/run-process.ts";

const TIMEOUT_MS = 5_000;

let hasCommandLineTools = false;

/**
 * Whether Git can run without asking the user for anything. Without Apple's command line tools, macOS's `git` opens an
 * installer dialog, so check this before running Git unasked.
 */
export async function canRunGit(): Promise<boolean> {
  if (process.platform !== "darwin") return true;
  // Missing tools can be installed at any time.
  hasCommandLineTools ||= (await runProcess("xcode-select", ["-p"], {timeoutMs: TIMEOUT_MS})).code === 0;
  return hasCommandLineTools;
}
