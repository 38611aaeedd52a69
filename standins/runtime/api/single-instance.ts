import {randomUUID} from "node:crypto";
import {mkdirSync, readdirSync, readFileSync, renameSync, rmSync, watch, writeFileSync} from "node:fs";
import {join} from "node:path";
import {DatabaseSync} from "node:sqlite";

export interface Launch {
  readonly argv: string[];
  readonly workingDirectory: string;
}

/**
 * Takes SQLite's exclusive file lock, which the OS releases when the process exits, even after a crash. Returns
 * undefined if another process holds it.
 */
function tryLock(file: string): DatabaseSync | undefined {
  const database = new DatabaseSync(file);
  try {
    database.exec("PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE");
    return database;
  } catch {
    database.close();
    return undefined;
  }
}

/**
 * `requestSingleInstanceLock`, per user-data folder. A second instance writes its arguments to a folder that the
 * first one watches.
 */
export function createSingleInstance(onLaunch: (launch: Launch) => void) {
  let lock: DatabaseSync | undefined;

  return {
    request(userData: string): boolean {
      if (lock) return true;
      const launches = join(userData, "SecondLaunches");
      mkdirSync(launches, {recursive: true});
      lock = tryLock(join(userData, "SingleInstance"));
      if (!lock) {
        const file = join(launches, randomUUID());
        const launch: Launch = {argv: process.argv, workingDirectory: process.cwd()};
        writeFileSync(`${file}.part`, JSON.stringify(launch));
        renameSync(`${file}.part`, `${file}.json`);
        return false;
      }
      // Leftovers were meant for a process that exited before reading them.
      for (const name of readdirSync(launches)) rmSync(join(launches, name), {force: true});
      watch(launches, {persistent: false}, () => {
        for (const name of readdirSync(launches)) {
          if (!name.endsWith(".json")) continue;
          const launch: Launch = JSON.parse(readFileSync(join(launches, name), "utf8"));
          rmSync(join(launches, name));
          onLaunch(launch);
        }
      });
      return true;
    },
  };
}
