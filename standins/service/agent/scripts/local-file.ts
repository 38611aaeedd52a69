/*
 * Asks the user's computer for a file and quotes its beginning in the reply. One request yields
 * one outcome, which is used first as the result of the tool call and then for the answer. An
 * outcome holds either an `error` or the `bytes`, and both places tell them apart by the presence
 * of `error`.
 */
import {type FileOutcome, localFiles} from "#standins/service/device/local-files.ts";
import {type Actor, quote, type Steps} from "../script.ts";

/**
 * The keys must cover the error values of `FileOutcome`, because the reply looks its explanation
 * up by `outcome.error`.
 */
const REASONS = {
  "not-allowed":
    "Local files are off for this session. In the desktop application, turn them on under **More message options**.",
  "not-readable": "It does not exist, is a link, or may not be read.",
  "not-regular": "It is not a regular file.",
  "too-large": "It is larger than 8 MiB, or still growing.",
};

const describe = (outcome: FileOutcome) =>
  "error" in outcome ? {exitCode: 1, stderr: outcome.error} : {output: `${outcome.bytes.length} bytes`};

/** Requests the named file from the user's computer and quotes its beginning. */
export async function* readLocalFile({core, run, say, tool}: Actor, path: string): Steps {
  if (path === "") return yield* say("Name a file on your computer, for example `/local ~/notes.txt`.");
  // Requested once and awaited twice. The second `await` gets the settled outcome without asking
  // the device again.
  const response = localFiles(core).request(run.reply.threadId, path);
  yield* tool({name: "local_file", subject: path, input: {path}, ms: 200}, async () =>
    describe(await response),
  );
  const outcome = await response;
  // The limit of 1024 counts bytes, so a character of several bytes may be cut at the end. A
  // shorter file is quoted whole.
  yield* say(
    "error" in outcome
      ? `I could not read ${quote(path)}. ${REASONS[outcome.error]}`
      : `I read ${quote(path)} from your computer. It begins: ${quote(outcome.bytes.toString("utf8", 0, 1024))}`,
  );
}
