import {type ChildProcess, type ChildProcessByStdio, type SpawnOptions, spawn} from "node:child_process";
import type {Readable, Writable} from "node:stream";

export type PipedProcess = ChildProcessByStdio<Writable, Readable, Readable>;

const hasProcessGroups = process.platform !== "win32";
const ownGroup = {shell: false, windowsHide: true, detached: hasProcessGroups};

/**
 * Starts a program without a shell as the leader of a process group of its own, so that one signal reaches
 * whatever it starts. All three standard streams are pipes.
 */
export function startInGroup(
  program: string,
  args: readonly string[],
  options: Pick<SpawnOptions, "cwd" | "env">,
): PipedProcess {
  return spawn(program, args, {...options, ...ownGroup, stdio: ["pipe", "pipe", "pipe"]});
}

/** As `startInGroup`, but the program writes its output straight to an open file. */
export function startInGroupWritingTo(
  file: number,
  program: string,
  args: readonly string[],
  options: Pick<SpawnOptions, "cwd" | "env">,
): ChildProcess {
  return spawn(program, args, {...options, ...ownGroup, stdio: ["pipe", file, "pipe"]});
}

/** Signals the whole group; where that is refused, the child alone; a child that is gone needs nothing. */
export function signalGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  if (child.pid === undefined) return;
  if (hasProcessGroups)
    try {
      process.kill(-child.pid, signal);
      return;
    } catch {
      // The group is gone, or not ours to signal; the child may still be.
    }
  try {
    child.kill(signal);
  } catch {
    // The child ended in the meantime.
  }
}
