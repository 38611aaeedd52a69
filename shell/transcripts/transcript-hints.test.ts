import {mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync, symlinkSync, writeFileSync} from "node:fs";
import {tmpdir} from "node:os";
import {join, relative} from "node:path";
import {afterEach, beforeEach, expect, test} from "vitest";
import {
  LEDGER_FILE,
  MAX_MIRRORS,
  readCodexMirroredSessions,
  readCodexSessionTitles,
  readTranscriptHints,
  SESSION_INDEX_FILE,
} from "./transcript-hints.ts";

let codexHome: string;
beforeEach(() => {
  codexHome = realpathSync(mkdtempSync(join(tmpdir(), "lumora-hints-")));
});
afterEach(() => rmSync(codexHome, {recursive: true, force: true}));

const id = (number: number) => `00000000-0000-4000-8000-${number.toString(16).padStart(12, "0")}`;
const writeLedger = (content: string | Uint8Array) => writeFileSync(join(codexHome, LEDGER_FILE), content);
const writeIndex = (content: string) => writeFileSync(join(codexHome, SESSION_INDEX_FILE), content);
const row = (sessionId: string, name: unknown) => JSON.stringify({id: sessionId, thread_name: name});

test("finds ledger imports at any depth and removes duplicates", async () => {
  writeLedger(
    JSON.stringify({
      groups: [{imports: [{imported_thread_id: id(9), source_path: `/home/a/${id(1)}.jsonl/`}]}],
      imported_thread_id: id(3).toUpperCase(),
      again: {imported_thread_id: id(9), source_path: `/home/a/${id(2)}.jsonl`},
      plain: [
        {imported_thread_id: id(4), source_path: "/home/a/notes.jsonl"},
        {imported_thread_id: "4"},
        null,
      ],
    }),
  );
  expect(await readTranscriptHints({codexHome})).toEqual({
    ledger: "read",
    mirrors: [
      {codexSessionId: id(3).toUpperCase(), claudeSessionId: null},
      {codexSessionId: id(4), claudeSessionId: null},
      {codexSessionId: id(9), claudeSessionId: id(1)},
    ],
    codexTitles: {},
  });
});

test("ignores a missing, malformed or oversized ledger", async () => {
  const status = async () => {
    const {status, mirrors} = await readCodexMirroredSessions({codexHome});
    expect(status === "read" || mirrors.length === 0).toBe(true);
    return status;
  };
  expect(await status()).toBe("absent");

  const nested = 200_000;
  writeLedger(`${"[".repeat(nested)}{"imported_thread_id":"${id(1)}"}${"]".repeat(nested)}`);
  expect(await readCodexMirroredSessions({codexHome})).toMatchObject({mirrors: [{codexSessionId: id(1)}]});

  // A JSON bomb is not parsed.
  writeLedger("[".repeat(1_000_000) + "]".repeat(1_000_000));
  expect(await status()).toBe("unreadable");

  writeLedger(`{}${" ".repeat(8_388_606)}`);
  expect(await status()).toBe("read");
  writeLedger(`{}${" ".repeat(8_388_607)}`);
  expect(await status()).toBe("unreadable");
  writeLedger(Buffer.from([0x22, 0xff, 0x22]));
  expect(await status()).toBe("unreadable");

  const imports = Array.from({length: MAX_MIRRORS + 1}, (_, index) => ({imported_thread_id: id(index)}));
  writeLedger(JSON.stringify(imports.slice(1)));
  expect(await status()).toBe("read");
  writeLedger(JSON.stringify(imports));
  expect(await status()).toBe("unreadable");

  writeLedger("{}");
  renameSync(join(codexHome, LEDGER_FILE), join(codexHome, "elsewhere.json"));
  symlinkSync("elsewhere.json", join(codexHome, LEDGER_FILE));
  expect(await status()).toBe("unreadable");
  rmSync(join(codexHome, LEDGER_FILE));
  mkdirSync(join(codexHome, LEDGER_FILE));
  expect(await status()).toBe("unreadable");
});

test("uses a session's latest title, folded to one line and redacted", async () => {
  const long = row("long", "x").length;
  writeIndex(
    [
      row("a:1", "First\nname"),
      row("constructor", " Fix\tthe  login "),
      row("a:1", "\u0007 "),
      "not json",
      row("-no", "Bad id"),
      row("b", 4),
      row("b", "DB_PASSWORD=hunter2 fails"),
      row("c", `${"a".repeat(79)}\u{1f41f}`),
      row("long", "x".repeat(65_537 - long)),
      row("longest", "x".repeat(65_537)),
      row("a:1", "Second name"),
    ].join("\n"),
  );
  expect(await readCodexSessionTitles({codexHome})).toEqual({
    "a:1": "Second name",
    constructor: "Fix the login",
    b: "DB_PASSWORD=[redacted] fails",
    c: "a".repeat(79),
    long: "x".repeat(80),
  });
});

test("reads the last 16 MiB of a long index, from the first complete line", async () => {
  const line = `${row("filler", "y".repeat(60_000))}\n`;
  const end = `${line.repeat(Math.ceil(16_777_216 / line.length))}${row("new", "New")}`;
  writeIndex(`${row("old", "Old")}\n${end}`);
  const titles = await readCodexSessionTitles({codexHome});
  expect(Object.keys(titles)).toEqual(["filler", "new"]);
});

test("resolves a symlinked or relative Codex home and falls back to the environment", async () => {
  writeIndex(row("a", "Name"));
  const link = `${codexHome}-link`;
  symlinkSync(codexHome, link);
  const before = process.env.CODEX_HOME;
  try {
    expect(await readCodexSessionTitles({codexHome: link})).toEqual({a: "Name"});
    expect(await readCodexSessionTitles({codexHome: relative(process.cwd(), codexHome)})).toEqual({
      a: "Name",
    });
    process.env.CODEX_HOME = codexHome;
    expect(await readCodexSessionTitles({codexHome: "", homeDirectory: "/nowhere"})).toEqual({a: "Name"});
    delete process.env.CODEX_HOME;
    expect(await readCodexSessionTitles({homeDirectory: "/nowhere"})).toEqual({});
  } finally {
    if (before !== undefined) process.env.CODEX_HOME = before;
    rmSync(link);
  }
});
