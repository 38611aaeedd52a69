import {realpathSync} from "node:fs";
import {homedir} from "node:os";
import {join} from "node:path";

/** A folder that the app shares with the Tobble CLI. Canonical, because the brokers refuse a symlinked path. */
export const inLumoraHome = (name: "git-brokers" | "memory") =>
  join(realpathSync(homedir()), ".lumora", name);
