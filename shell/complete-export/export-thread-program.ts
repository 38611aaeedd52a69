import type {MessagePort} from "node:worker_threads";
import {serveWork} from "../threads/work-thread.ts";
import {errorLine} from "../unexpected-errors.ts";
import {normalize} from "./export-errors.ts";
import type {FullExportOptions} from "./export-session.ts";
import {exportProject} from "./project-export.ts";

/** Options that cannot be sent to a worker thread. */
type Listeners = Pick<FullExportOptions, "signal" | "onProgress">;

const work = {
  /** Posts progress to `caller`; any message from `caller` cancels the export. */
  async exportProject(
    caller: MessagePort,
    checkoutPath: string,
    options: Omit<FullExportOptions, keyof Listeners>,
  ) {
    const controller = new AbortController();
    caller.once("message", () => controller.abort());
    const {signal} = controller;
    return await exportProject(checkoutPath, {
      ...options,
      signal,
      onProgress: progress => caller.postMessage(progress),
    });
  },
};

export type ExportWork = typeof work;

export type ExportFailure = ReturnType<typeof failureOf>;

/** Structured cloning drops an error's class and custom fields. */
function failureOf(error: unknown) {
  const refusal = normalize(error);
  const {code, message, path} = refusal;
  return {code, message, path, cause: errorLine(refusal.cause ?? refusal)};
}

serveWork(work, failureOf);
