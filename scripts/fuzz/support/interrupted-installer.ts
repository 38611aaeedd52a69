/**
 * Preloaded into Tobble: kills the process that installs an update, and its Git commands, just before change number
 * `KILL_AT` to the file system, counted from 1. If there are fewer, their number is written to `OPERATIONS_FILE`.
 */
import fs from "node:fs";
import {syncBuiltinESMExports} from "node:module";

/** Environment variables. */
export type InstallerInterruption = Readonly<Record<"KILL_AT" | "OPERATIONS_FILE", string>>;

const {KILL_AT, OPERATIONS_FILE = ""}: Partial<InstallerInterruption> = process.env;
const CHANGES = ["linkSync", "mkdirSync", "renameSync", "rmdirSync", "rmSync", "unlinkSync"] as const;

if (process.argv[2] === "install-update") {
  let operations = 0;
  for (const name of CHANGES) {
    const apply = (target: () => unknown, self: unknown, args: unknown[]) => {
      if (++operations === Number(KILL_AT)) process.kill(-process.pid, "SIGKILL");
      return Reflect.apply(target, self, args);
    };
    Reflect.set(fs, name, new Proxy(fs[name], {apply}));
  }
  syncBuiltinESMExports();
  process.on("exit", () => fs.writeFileSync(OPERATIONS_FILE, String(operations)));
}
