import {createInterface} from "node:readline";
import type {DictationHelperCommand, DictationHelperLine} from "#shared/dictation-protocol.ts";
import {isNonArrayObject} from "#shared/service/fields.ts";
import {tryParseJson} from "#shared/text/json.ts";
import {createDictationSession, unavailableReason} from "./dictation-session.ts";
import type {SpeechPlatform} from "./speech-platform.ts";

/** Returns undefined for a malformed line, which the protocol ignores. */
function parseCommand(line: string): DictationHelperCommand["command"] | undefined {
  const fields = tryParseJson(line);
  if (!isNonArrayObject(fields) || Object.values(fields).some(value => typeof value !== "string"))
    return undefined;
  return fields.command === "stop" || fields.command === "cancel" ? fields.command : undefined;
}

const write = (line: DictationHelperLine) => void process.stdout.write(`${JSON.stringify(line)}\n`);

/** Flushes first: writes to a pipe may be asynchronous. */
const exit = (code: number) => void process.stdout.write("", () => process.exit(code));

/** Runs `tobble-dictation [--status] [--locale <identifier>]` on this process's standard streams. */
export async function runHelper(platform: SpeechPlatform, args: readonly string[]): Promise<void> {
  const requested = args.includes("--locale") ? args[args.indexOf("--locale") + 1] : undefined;
  const locale = requested ?? platform.preferredLanguage ?? "en-US";

  if (args.includes("--status")) {
    const reason = unavailableReason(platform, locale);
    write({type: "status", available: reason === null, locale, reason});
    return exit(0);
  }

  const session = createDictationSession({platform, locale, write, exit});
  createInterface({input: process.stdin})
    .on("line", line => {
      const command = parseCommand(line);
      if (command) session[command]();
    })
    // The shell has exited, so no other process could close the microphone.
    .on("close", session.cancel);
  await session.start();
}
