import {expect, test} from "vitest";
import {createWorkThread} from "./work-thread.ts";

interface Work {
  echo(text: string): string;
  fail(): never;
  breakDown(): never;
}

const PROGRAM = `
  import {parentPort} from "node:worker_threads";
  parentPort.on("message", ({name, input}) => {
    if (name === "breakDown") throw new Error("out of memory");
    parentPort.postMessage(name === "fail" ? {failure: "no"} : {answer: input[0]});
  });`;

test("calls are answered in turn, and one that breaks the thread down costs only itself", async () => {
  await using thread = createWorkThread<Work, string>({
    program: new URL(`data:text/javascript,${encodeURIComponent(PROGRAM)}`),
    errorOf: failure => new Error(`failed: ${failure}`),
  });
  const outcomes = await Promise.allSettled([
    thread.call("echo", "one"),
    thread.call("fail"),
    thread.call("breakDown"),
    thread.call("echo", "two"),
  ]);
  expect(outcomes).toEqual([
    {status: "fulfilled", value: "one"},
    {status: "rejected", reason: new Error("failed: no")},
    {status: "rejected", reason: new Error("out of memory")},
    {status: "fulfilled", value: "two"},
  ]);
});
