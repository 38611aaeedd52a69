/**
 * Preloaded into Tobble: kills the process that installs an update, and its Git commands, just before file operation
 * number `KILL_AT`, counted from 1. If there is no such operation, their number is written to `OPERATIONS_FILE`.
 */
import {createHook} from "node:async_hooks";
import {writeFileSync} from "node:fs";

/** Environment variables. */
export type InstallerInterruption = Readonly<Record<"KILL_AT" | "OPERATIONS_FILE", string>>;

const {KILL_AT, OPERATIONS_FILE = ""}: Partial<InstallerInterruption> = process.env;

if (process.argv[2] === "install-update") {
  let operations = 0;
  createHook({
    init(_id, type) {
      if (type.startsWith("FSREQ") && ++operations === Number(KILL_AT)) process.kill(-process.pid, "SIGKILL");
    },
  }).enable();
  process.on("exit", () => writeFileSync(OPERATIONS_FILE, String(operations)));
}
