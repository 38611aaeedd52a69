import {join} from "node:path";
import type {Checkout} from "../fast-forward/checkout.ts";

/** What publishing keeps below the worktree's own Git folder, because each worktree is published separately. */
export function stateFiles({gitDir}: Checkout) {
  const folder = join(gitDir, "tobble");
  return {
    folder,
    lock: join(folder, "lock"),
    /** Names the agent. Exists until a run begins to publish, and again if GitHub could not be reached. */
    request: join(folder, "request"),
    /** The request of the current run. */
    current: join(folder, "current"),
    /** Makes the current run stop. */
    cancellation: join(folder, "cancellation"),
    result: join(folder, "result"),
    /** Lists the branches that were published, one a line. */
    branches: join(folder, "branches"),
  };
}
