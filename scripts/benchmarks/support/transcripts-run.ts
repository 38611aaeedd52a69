/** Runs one scenario of the transcripts benchmark in its own process, to isolate its memory use. */
import {closeSync, openSync, readSync, writeSync} from "node:fs";
import {glob, open} from "node:fs/promises";
import {join} from "node:path";
import {monitorEventLoopDelay} from "node:perf_hooks";
import type {HistoryArchiveSource} from "#shared/bridge/transcripts.ts";
import {createProjectHistoryArchiveReader} from "#shell/transcripts/archive/archive-reader.ts";
import {onlyCheckout} from "#shell/transcripts/testing/sessions.ts";
import {createTranscriptThread} from "#shell/transcripts/transcript-thread.ts";

const HEAD_BYTES = 65_536;

const [scenario = "", home = "", checkout = ""] = process.argv.slice(2);
const files = async () =>
  (await Array.fromAsync(glob("{.codex,.claude}/**/*.jsonl", {cwd: home}))).map(file => join(home, file));

await using thread = createTranscriptThread();
const archive = createProjectHistoryArchiveReader({
  discovery: onlyCheckout("checkout", checkout),
  thread,
  codexHome: join(home, ".codex"),
  claudeConfigDir: join(home, ".claude"),
});

async function list(): Promise<HistoryArchiveSource[]> {
  const sources: HistoryArchiveSource[] = [];
  let cursor: string | undefined;
  do {
    const page = await archive.list("checkout", {cursor, limit: 32});
    if (page.issues.length > 0) throw new Error(`${page.issues[0]?.code} while listing.`);
    sources.push(...page.sources);
    cursor = page.nextCursor ?? undefined;
  } while (cursor);
  return sources;
}

async function read({reference: source}: HistoryArchiveSource): Promise<void> {
  let cursor: string | undefined;
  do {
    const page = await archive.read("checkout", {source, cursor, limit: 128});
    cursor = page.nextCursor ?? undefined;
  } while (cursor);
}

/** Each scenario does its untimed setup and returns the function to time. */
const scenarios: Readonly<Record<string, () => Promise<() => Promise<unknown>>>> = {
  async listing() {
    await archive.list("checkout", {});
    return list;
  },
  async reading() {
    const [largest] = (await list()).sort((a, b) => b.bytes - a.bytes);
    if (!largest) throw new Error("Nothing was listed.");
    return () => read(largest);
  },
  async "plain heads"() {
    const paths = await files();
    const bytes = Buffer.alloc(HEAD_BYTES);
    return async () => {
      for (const path of paths) {
        await using file = await open(path);
        await file.read(bytes, 0, HEAD_BYTES, 0);
      }
    };
  },
  /** The same with synchronous reads, which block the event loop throughout. */
  async "blocking heads"() {
    const paths = await files();
    const bytes = Buffer.alloc(HEAD_BYTES);
    return async () => {
      for (const path of paths) {
        const file = openSync(path, "r");
        readSync(file, bytes, 0, HEAD_BYTES, 0);
        closeSync(file);
      }
    };
  },
  async "plain lines"() {
    const [largest] = (await list()).sort((a, b) => b.bytes - a.bytes);
    const path = (await files()).find(file => file.endsWith(`${largest?.sessionId}.jsonl`)) ?? "";
    return async () => {
      await using file = await open(path);
      const copy = openSync(join(home, "copy"), "w");
      for await (const line of file.readLines()) writeSync(copy, `${JSON.stringify(JSON.parse(line))}\n`);
      closeSync(copy);
    };
  },
};

const prepare = scenarios[scenario];
if (!prepare) throw new Error(`There is no scenario called ${scenario}.`);
const run = await prepare();
let bytes = 0;
const sampling = setInterval(() => {
  bytes = Math.max(bytes, process.memoryUsage.rss());
}, 10);
const loop = monitorEventLoopDelay({resolution: 1});
loop.enable();
const start = performance.now();
await run();
const milliseconds = performance.now() - start;
loop.disable();
clearInterval(sampling);
console.log(JSON.stringify({milliseconds, megabytes: bytes / 1e6, maxStallMs: loop.max / 1e6}));
