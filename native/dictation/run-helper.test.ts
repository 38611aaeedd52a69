import {join} from "node:path";
import {expect, test} from "vitest";
import {runProcess} from "#shared/processes/run-process.ts";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {installScriptedHelper} from "#standins/dictation/scripted-helper.ts";

test("ignores malformed commands, and cancels when its input ends", async () => {
  const helperPath = join(testFolder(), "helper");
  installScriptedHelper(helperPath, {});
  const input = 'stop\nnull\n{"command":"stop","count":1}\n{"command":"start"}\n';
  const {code, stdout} = await runProcess(helperPath, [], {input, stdout: {}, timeoutMs: null});
  expect(code).toBe(0);
  expect(String(stdout).match(/(?<="state":")\w+/g)).toEqual(["starting", "listening", "cancelled"]);
});
