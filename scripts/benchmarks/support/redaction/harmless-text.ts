import {execFileSync} from "node:child_process";
import {createHash} from "node:crypto";
import {globSync, readFileSync, statSync} from "node:fs";
import {join} from "node:path";
import {createRandom, type Random} from "#scripts/fuzz/support/random.ts";

const ROOT = join(import.meta.dirname, "../../../..");
const MAX_FILE_BYTES = 300_000;
const PACKAGE_FILES = 4_000;

/** These test redaction and are full of made-up secrets. */
const ABOUT_SECRETS = /redaction|shared\/(?:secrets|project-history)|archive-record-content/;

const git = (...args: readonly string[]) =>
  execFileSync("git", ["-C", ROOT, ...args], {encoding: "utf8", maxBuffer: 2 ** 30});
const read = (file: string) => readFileSync(join(ROOT, file), "utf8");

/** Text without real secrets, as agents read and write it. */
export const HARMLESS_TEXT: Readonly<Record<string, () => readonly string[]>> = {
  "this repository": () =>
    git("ls-files", "*.ts", "*.tsx", "*.css", "*.html", "*.md", "*.json", "*.mjs")
      .trim()
      .split("\n")
      .filter(file => !ABOUT_SECRETS.test(file) && file !== "package-lock.json")
      .map(read),
  "installed packages": () => {
    const files = globSync("node_modules/**/*.{js,mjs,cjs,ts,md,json,css,yml}", {cwd: ROOT}).sort();
    const random = createRandom(1);
    return Array.from({length: PACKAGE_FILES}, () => random.pick(files))
      .filter(file => statSync(join(ROOT, file)).size <= MAX_FILE_BYTES)
      .map(read);
  },
  "lock files": () => [read("package-lock.json"), read("node_modules/.package-lock.json")],
  "Git history": () => [
    git("log", "--stat", "--max-count=2000"),
    git("log", "--patch", "--max-count=300", "--", "src", "tobble", "docs", "e2e"),
  ],
  "ids, hashes and paths": () => [generatedLines(createRandom(2), 50_000)],
  prose: () => paragraphs("prose.md"),
  "held-out prose": () => paragraphs("held-out-prose.md"),
};

/** Each paragraph is a message of its own. */
const paragraphs = (file: string) =>
  readFileSync(join(import.meta.dirname, file), "utf8")
    .trim()
    .split("\n\n");

function generatedLines(random: Random, count: number): string {
  const bytes = (length: number) =>
    createHash("sha512")
      .update(String(random.number(2 ** 31)))
      .digest()
      .subarray(0, length);
  const hex = (length: number) => bytes(64).toString("hex").slice(0, length);
  const base64 = (length: number) => bytes(length).toString("base64");
  const uuid = () => hex(32).replace(/(.{8})(.{4})(.{4})(.{4})(.{12})/, "$1-$2-$3-$4-$5");
  const word = () => random.pick(["token", "password", "secret", "auth", "key", "user", "session", "index"]);
  const lines: readonly (() => string)[] = [
    () => `commit ${hex(40)}`,
    () => `${hex(7)} Fix the ${word()} refresh`,
    () => `index ${hex(10)}..${hex(10)} 100644`,
    () => `diff --git a/src/${word()}/${word()}-${word()}.ts b/src/${word()}/${word()}-${word()}.ts`,
    () => `{"type":"tool_use","id":"toolu_01${hex(22)}","name":"Bash","input":{}}`,
    () => `"uuid":"${uuid()}","parentUuid":"${uuid()}","requestId":"req_011${hex(20)}"`,
    () => `"call_id":"call_${base64(18).replaceAll(/[+/]/g, "x")}","status":"completed"`,
    () => `      "integrity": "sha512-${base64(64)}",`,
    () => `/tmp/build-${hex(8)}/${word()}/${word()}.${hex(8)}.js`,
    () => `GET /assets/${word()}-${hex(8)}.js 200 ${random.number(90)} ms - ${random.number(9_000)}`,
    () => `sha256:${hex(64)}  ${word()}.tar.gz`,
    () => `pod/${word()}-service-${hex(9)}-${hex(5)}   1/1   Running   0   ${random.number(9)}d`,
    () => `etag: W/"${hex(4)}-${base64(20)}"`,
    () => `${hex(64)}  dist/${word()}.js`,
    () => `${random.pick(["token", "user", "session", "key"])}_id=${uuid()}`,
    () => `-rw-r--r-- 1 ada ada ${random.number(99_999)} Mar  1 12:00 ${word()}-${hex(6)}.json`,
    () =>
      `max_tokens: ${random.number(9_000)}, total_tokens: ${random.number(99_000)}, cache_key: ${word()}:${hex(12)}`,
    () =>
      `   ${random.number(400)}→  const ${word()}${random.number(9)} = read${random.number(9)}(${word()}, 0x${hex(6)});`,
    () =>
      `src/${word()}.ts(${random.number(400)},${random.number(80)}): error TS2345: ${word()} is not assignable.`,
    () => `- generic [ref=e${random.number(400)}]: ${word()}`,
  ];
  return Array.from({length: count}, () => random.pick(lines)()).join("\n");
}
