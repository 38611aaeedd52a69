import {randomUUID} from "node:crypto";
import {mkdirSync, readdirSync, readFileSync, renameSync, rmSync, watch, writeFileSync} from "node:fs";
import {join} from "node:path";
import {DatabaseSync} from "node:sqlite";

export interface Launch {
  readonly argv: string[];
  readonly workingDirectory: string;
}

/**
 * Lets one process hold a folder. The hold is the operating system's own lock on an open database file: it ends
 * with the process, however that ends, so a crash never leaves it behind. Answers undefined when it is taken.
 */
function hold(file: string): DatabaseSync | undefined {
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
 * The lock that makes a program start once for each user-data folder. A launch that comes too late leaves its
 * arguments in a folder, where the running process finds them.
 */
export function createSingleInstance(onLaunch: (launch: Launch) => void) {
  let held: DatabaseSync | undefined;

  return {
    request(userData: string): boolean {
      if (held) return true;
      const launches = join(userData, "SecondLaunches");
      mkdirSync(launches, {recursive: true});
      held = hold(join(userData, "SingleInstance"));
      if (!held) {
        const file = join(launches, randomUUID());
        const launch: Launch = {argv: process.argv, workingDirectory: process.cwd()};
        writeFileSync(`${file}.part`, JSON.stringify(launch));
        renameSync(`${file}.part`, `${file}.json`);
        return false;
      }
      // What is left here was meant for a process that ended before it could read it.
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
