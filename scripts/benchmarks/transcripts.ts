/**
 * Times listing and reading transcripts against plain file reads.
 *
 *   npm run bench -- transcripts [--files 5000] [--megabytes 2000] [--largest 500]
 *
 * The session files (2 GB by default) are generated in a temporary folder. The measured code is bundled
 * first, because Node's type stripping would add 80 MB.
 */
import {execFileSync} from "node:child_process";
import {closeSync, mkdirSync, openSync, writeFileSync, writeSync} from "node:fs";
import {dirname, join} from "node:path";
import {parseArgs} from "node:util";
import {build} from "vite";
import {makePrivateFolder, removePrivateFolder} from "#shared/files/plain-files.ts";
import {shellFile} from "../build.ts";
import {sampleText} from "./support/sample-text.ts";

const {values} = parseArgs({
  options: {
    files: {type: "string", default: "5000"},
    megabytes: {type: "string", default: "2000"},
    largest: {type: "string", default: "500"},
  },
});
const FILES = Number(values.files);
const LARGEST_BYTES = Number(values.largest) * 1_000_000;
const FILE_BYTES = (Number(values.megabytes) * 1_000_000 - LARGEST_BYTES) / (FILES - 1);
const TIME = "2026-03-01T12:00:00.000Z";

const uuid = (index: number) => `00000000-0000-4000-8000-${String(index).padStart(12, "0")}`;

/** A different slice for each index: usually a few paragraphs, occasionally a long file. */
function textOf(index: number): string {
  const start = (index * 7_919) % (sampleText.length - 30_000);
  return sampleText.slice(start, start + (index % 20 === 0 ? 30_000 : 40 + (index % 9) * 300));
}

/** Lines of a session of about this size. */
function sessionText(bytes: number, row: (index: number) => object, first: readonly object[] = []): string {
  const lines = first.map(each => JSON.stringify(each));
  for (let index = 0, written = 0; written < bytes; index++) {
    const line = JSON.stringify(row(index));
    written += line.length + 1;
    lines.push(line);
  }
  return `${lines.join("\n")}\n`;
}

const claudeRow = (checkout: string, sessionId: string) => (index: number) => {
  const common = {parentUuid: uuid(index), uuid: uuid(index + 1), sessionId, cwd: checkout, timestamp: TIME};
  if (index % 2 === 0) {
    const content = [{type: "tool_result", tool_use_id: `toolu_${index}`, content: textOf(index)}];
    return {...common, type: "user", message: {role: "user", content}};
  }
  const call = {
    type: "tool_use",
    id: `toolu_${index + 1}`,
    name: "Edit",
    input: {new_string: textOf(index + 5)},
  };
  const content = [{type: "text", text: textOf(index)}, call];
  return {...common, type: "assistant", message: {id: `msg_${index}`, role: "assistant", content}};
};

const codexRow = (index: number) => {
  const call_id = `call_${index}`;
  const payloads = [
    {type: "message", role: "assistant", content: [{type: "output_text", text: textOf(index)}]},
    {type: "function_call", call_id, name: "shell", arguments: JSON.stringify({command: textOf(index)})},
    {type: "function_call_output", call_id, output: textOf(index)},
  ];
  return {timestamp: TIME, type: "response_item", payload: payloads[index % payloads.length]};
};

/** Half of the sessions are Codex's, a hundred a day; the largest is Claude Code's. */
function makeSessions(home: string, checkout: string): void {
  const project = join(home, ".claude/projects", checkout.replace(/[^A-Za-z0-9]/g, "-"));
  mkdirSync(project, {recursive: true});
  const template = uuid(0);
  const instructions = sampleText.slice(0, 15_000);
  const meta = {type: "session_meta", payload: {id: template, cwd: checkout, timestamp: TIME, instructions}};
  const codexText = sessionText(FILE_BYTES, codexRow, [meta]);
  const claudeText = sessionText(FILE_BYTES, claudeRow(checkout, template));
  for (let index = 1; index < FILES; index++) {
    const isCodex = index % 2 === 0;
    const day = String(1 + (Math.floor(index / 200) % 28)).padStart(2, "0");
    const month = String(1 + Math.floor(index / 5_600)).padStart(2, "0");
    const path = isCodex
      ? join(home, ".codex/sessions/2026", month, day, `rollout-${uuid(index)}.jsonl`)
      : join(project, `${uuid(index)}.jsonl`);
    mkdirSync(dirname(path), {recursive: true});
    writeFileSync(path, (isCodex ? codexText : claudeText).replaceAll(template, uuid(index)));
  }
  const largest = openSync(join(project, `${template}.jsonl`), "w");
  for (let written = 0; written < LARGEST_BYTES; ) written += writeSync(largest, claudeText);
  closeSync(largest);
}

/** A session whose second record is close to the size limit. */
function makeLongRecord(home: string, checkout: string): void {
  const project = join(home, ".claude/projects", checkout.replace(/[^A-Za-z0-9]/g, "-"));
  const row = claudeRow(checkout, uuid(0));
  const times = Math.floor((16 * 1024 * 1024) / Buffer.byteLength(JSON.stringify(sampleText)));
  const lines = [row(1), {...row(1), toolUseResult: sampleText.repeat(times)}].map(each =>
    JSON.stringify(each),
  );
  mkdirSync(project, {recursive: true});
  writeFileSync(join(project, `${uuid(0)}.jsonl`), `${lines.join("\n")}\n`);
}

interface Measured {
  readonly milliseconds: number;
  readonly megabytes: number;
  /** The longest event loop stall of the measured process. */
  readonly maxStallMs: number;
}

const folder = await makePrivateFolder("lumora-transcripts-");
try {
  const home = join(folder, "home");
  const checkout = join(folder, "engine");
  mkdirSync(checkout);
  console.log(`Making ${FILES} session files, ${values.megabytes} MB in all, one of ${values.largest} MB …`);
  makeSessions(home, checkout);
  const built = join(folder, "built");
  await build(shellFile("scripts/benchmarks/support/transcripts-run.ts", built, "reading.js", "es"));
  const program = "transcript-thread-program";
  await build(shellFile(`shell/transcripts/${program}.ts`, built, `${program}.js`, "es"));
  writeFileSync(join(built, "package.json"), '{"type":"module"}');

  const measure = (scenario: string, sessions = home): Measured => {
    const args = [join(built, "reading.js"), scenario, sessions, checkout];
    return JSON.parse(execFileSync(process.execPath, args, {encoding: "utf8"}));
  };
  const report = (name: string, {milliseconds, megabytes, maxStallMs}: Measured, remark = "") =>
    console.log(
      `${name.padEnd(58)} ${milliseconds.toFixed(0).padStart(6)} ms ${megabytes.toFixed(0).padStart(4)} MB` +
        `  max stall ${maxStallMs.toFixed(0).padStart(5)} ms  ${remark}`,
    );
  const compare = (name: string, ours: Measured, plain: Measured, limit: number) => {
    const times = ours.milliseconds / plain.milliseconds;
    report(name, ours, `${times.toFixed(2)} times as long (at most ${limit})`);
  };
  const heads = measure("plain heads");
  report("Reading the first 64 KiB of each file", heads);
  report("The same with synchronous reads", measure("blocking heads"));
  compare("Listing every session, page by page", measure("listing"), heads, 5);
  const lines = measure("plain lines");
  report("Reading, parsing and writing the lines of the largest", lines);
  compare("Reading its records, page by page", measure("reading"), lines, 2);
  const longHome = join(folder, "long");
  makeLongRecord(longHome, checkout);
  report("Reading a record of 16 MiB in its fragments", measure("reading", longHome));
} finally {
  await removePrivateFolder(folder);
}
