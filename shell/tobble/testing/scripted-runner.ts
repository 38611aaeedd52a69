import type {TobbleRunner} from "../runner.ts";

/** Runs a shell script in place of the CLI, with the CLI's arguments as "$@". */
export const scriptedRunner = (script: string): TobbleRunner => ({
  file: "/bin/sh",
  args: ["-c", script, "tobble"],
  env: {},
});
