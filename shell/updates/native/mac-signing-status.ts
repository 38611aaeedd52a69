/*
 * Finds the `.app` bundle around an executable and runs `codesign` on it twice, first to verify
 * the signature and then to read who signed it. A missing bundle, a failed run or an unexpected
 * signer all give false.
 */
import {dirname, resolve} from "node:path";
import {runProcess} from "#shared/processes/run-process.ts";

const CODESIGN = "/usr/bin/codesign";
const OUTPUT = {maxBytes: 128 * 1024};

function enclosingBundle(executable: string): string | undefined {
  // Stops at the root, which is its own parent. The innermost bundle wins.
  for (let folder = dirname(resolve(executable)); folder !== dirname(folder); folder = dirname(folder))
    if (folder.endsWith(".app")) return folder;
  return undefined;
}

/** Whether the running application has a valid Developer ID signature, without which macOS installs no update. */
export async function macSigningStatus(executable: string, run = runProcess): Promise<boolean> {
  const bundle = enclosingBundle(executable);
  if (!bundle) return false;

  /** Returns both output streams, or undefined on failure. */
  const codesign = async (args: readonly string[], timeoutMs: number) => {
    const result = await run(CODESIGN, [...args, bundle], {timeoutMs, stdout: OUTPUT, stderr: OUTPUT});
    // `codesign` prints its details to stderr, so both streams are searched.
    return result.code === 0 && !result.failure ? `${result.stdout}\n${result.stderr}` : undefined;
  };
  if ((await codesign(["--verify", "--deep", "--strict"], 15_000)) === undefined) return false;
  // A failed display becomes an empty string, which matches neither pattern.
  const details = (await codesign(["--display", "--verbose=4"], 10_000)) ?? "";
  return (
    /^Authority=Developer ID Application:/m.test(details) && /^TeamIdentifier=[A-Z0-9]{10}$/m.test(details)
  );
}
