import {mkdtempSync, rmSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {onTestFinished} from "vitest";

/** Creates a folder that is removed when the current test finishes. */
export function testFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "lumora-test-"));
  onTestFinished(() => rmSync(folder, {recursive: true, force: true, maxRetries: 5}));
  return folder;
}
