import {mkdtempSync, rmSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {onTestFinished} from "vitest";

/** A folder for one test, which ends with it. */
export function testFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "lumora-test-"));
  onTestFinished(() => rmSync(folder, {recursive: true, force: true, maxRetries: 5}));
  return folder;
}
