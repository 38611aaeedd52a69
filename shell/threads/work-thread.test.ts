import {expect, test} from "vitest";
import {createWorkThread} from "./work-thread.ts";

interface Work {
  echo(text: string): string;
  fail(): never;
  crash(): never;
}

const PROGRAM = `
  import {parentPort} from "node:worker_threads";
  parentPort.on("message", ({name, input}) => {
    if (name === "crash") throw new Error("out of memory");
    parentPort.postMessage(name === "fail" ? {failure: "no"} : {result: input[0]});
  });`;

test("runs calls in order, and restarts the worker after a crash", async () => {
  await using thread = createWorkThread<Work, string>({
    program: new URL(`data:text/javascript,${encodeURIComponent(PROGRAM)}`),
    errorOf: failure => new Error(`failed: ${failure}`),
  });
  const outcomes = await Promise.allSettled([
    thread.call("echo", "one"),
    thread.call("fail"),
    thread.call("crash"),
    thread.call("echo", "two"),
  ]);
  expect(outcomes).toEqual([
    {status: "fulfilled", value: "one"},
    {status: "rejected", reason: new Error("failed: no")},
    {status: "rejected", reason: new Error("out of memory")},
    {status: "fulfilled", value: "two"},
  ]);
});
