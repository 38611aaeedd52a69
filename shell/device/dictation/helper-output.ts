import {StringDecoder} from "node:string_decoder";
import * as z from "zod/mini";
import type {DictationStatus} from "#shared/bridge/device.ts";
import {tryParseJson} from "#shared/text/json.ts";

const MAX_OUTPUT_BYTES = 2 * 1024 * 1024;
const MAX_BUFFERED_CHARACTERS = 128_000;
const MAX_TEXT_CHARACTERS = 32_000;

const message = z.string().check(z.overwrite(text => text.slice(0, 1000)));

const statusLine = z.object({
  type: z.literal("status"),
  available: z.boolean(),
  locale: z.string().check(z.maxLength(64)),
  reason: z.nullable(message),
});

const sessionLine = z.discriminatedUnion("type", [
  z.object({type: z.literal("state"), state: z.enum(["starting", "listening", "stopping", "cancelled"])}),
  z.object({
    type: z.enum(["interim", "final"]),
    text: z.string().check(z.refine(text => text.length <= MAX_TEXT_CHARACTERS)),
  }),
  z.object({type: z.literal("error"), message}),
]);

export type SessionLine = z.infer<typeof sessionLine>;

/** A line, or a protocol violation with its message for the user. */
export type HelperOutput = SessionLine | {readonly type: "violation"; readonly message: string};

/** Parses the whole output of `--status`. Returns undefined if it is malformed. */
export function parseStatus(output: string): DictationStatus | undefined {
  const {data} = statusLine.safeParse(tryParseJson(output.trim()));
  return data && {available: data.available, locale: data.locale, reason: data.reason};
}

const violation = (message: string): HelperOutput => ({type: "violation", message});

function parseLine(line: string): HelperOutput {
  const json = tryParseJson(line);
  if (json === undefined) return violation("The dictation helper returned invalid output.");
  return (
    sessionLine.safeParse(json).data ?? violation("The dictation helper returned an unsupported response.")
  );
}

/** Splits the helper's stdout into validated lines, in bounded memory. */
export function createOutputDecoder() {
  const decoder = new StringDecoder("utf8");
  let bytes = 0;
  let buffered = "";

  return {
    write(chunk: Buffer): HelperOutput[] {
      bytes += chunk.length;
      // A helper that has failed or was cancelled can keep writing until its grace period ends.
      if (bytes <= MAX_OUTPUT_BYTES) buffered += decoder.write(chunk);
      if (bytes > MAX_OUTPUT_BYTES || buffered.length > MAX_BUFFERED_CHARACTERS)
        return [violation("Dictation output exceeded its limit.")];
      const lines = buffered.split("\n");
      buffered = lines.pop() ?? "";
      return lines.map(parseLine);
    },

    /** Returns a violation if the output ended in the middle of a line. */
    end(): HelperOutput[] {
      const isComplete = (buffered + decoder.end()).trim() === "";
      return isComplete ? [] : [violation("The dictation helper returned incomplete output.")];
    },
  };
}
