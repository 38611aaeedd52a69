import {execFileSync} from "node:child_process";
import {mkdirSync, symlinkSync, truncateSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {pathToFileURL} from "node:url";
import type {ClipboardItem} from "electron";
import {beforeEach, expect, test} from "vitest";
import {testFolder} from "../files/testing/temporary-folder.ts";
import {readClipboardFiles} from "./clipboard-files.ts";

const MB = 1024 * 1024;
let folder = "";

beforeEach(() => {
  folder = testFolder();
});

function file(name: string, content: string | number): string {
  const path = join(folder, name);
  writeFileSync(path, typeof content === "string" ? content : "");
  if (typeof content === "number") truncateSync(path, content);
  return path;
}

/** A fake clipboard holding the given OS-native formats. */
function copied(formats: Record<string, string>) {
  const names = new Map(
    Object.entries(formats).map(([name, text]) => [
      name.includes("/") ? name : `electron application/osclipboard;format="${name}"`,
      text,
    ]),
  );
  const item = {
    types: [...names.keys()],
    getType: async (type: string) => {
      const text = names.get(type);
      if (text === undefined) throw new Error(`no ${type}`);
      return new Blob([text]);
    },
  };
  // Electron's type also covers bookmarks, which file managers never copy.
  return {read: async () => [item as unknown as ClipboardItem]};
}

const addresses = (...paths: string[]) =>
  copied({"text/uri-list": paths.map(path => pathToFileURL(path).href).join("\r\n")});

const read = (...paths: string[]) => readClipboardFiles({clipboard: addresses(...paths), platform: "linux"});

test("returns copied files with name, MIME type and bytes, without duplicates", async () => {
  const picture = file("Größe 1.PNG", "picture");
  const notes = file("notes.txt", "text");
  expect(await read(picture, notes, picture)).toEqual([
    {name: "Größe 1.PNG", mimeType: "image/png", bytes: new Uint8Array(Buffer.from("picture"))},
    {name: "notes.txt", mimeType: "application/octet-stream", bytes: new Uint8Array(Buffer.from("text"))},
  ]);
  expect(await readClipboardFiles({clipboard: copied({"text/plain": pathToFileURL(notes).href})})).toEqual(
    [],
  );
});

test("rejects unreadable or oversized files without revealing the path", async () => {
  const pipe = join(folder, "pipe");
  execFileSync("mkfifo", [pipe]);
  const directory = join(folder, "folder");
  mkdirSync(directory);
  const link = join(folder, "link.txt");
  symlinkSync(file("target.txt", "secret"), link);
  const big = [1, 2, 3].map(number => file(`big-${number}`, 9 * MB));
  const many = Array.from({length: 9}, (_, index) => file(`many-${index}`, "x"));

  const size = "Paste files up to 10 MB each and 25 MB in total.";
  const refusals: [string[], string][] = [
    [[pipe], "Choose files rather than folders."],
    [[directory], "Choose files rather than folders."],
    [[link], "Could not read the copied files."],
    [[join(folder, "gone.txt")], "Could not read the copied files."],
    [[file("empty", "")], size],
    [[file("large", 10 * MB + 1)], size],
    [big, size],
    [many, "Paste up to eight files at a time."],
  ];
  for (const [paths, text] of refusals) {
    const message = await read(...paths).then(
      () => null,
      error => error.message,
    );
    expect(message).toBe(text);
  }
  expect(await read(...big.slice(0, 2))).toHaveLength(2);
});

test("on macOS the file name list takes precedence over the single URL", async () => {
  const [first, second] = [file("first.gif", "1"), file("second.webp", "2")];
  const lists: Record<string, string> = {
    names: JSON.stringify([first, second]),
    other: JSON.stringify({first}),
  };
  const readList = (list: string) =>
    readClipboardFiles({
      clipboard: copied({"public.file-url": pathToFileURL(second).href, NSFilenamesPboardType: list}),
      platform: "darwin",
      propertyListToJson: async bytes => lists[bytes.toString()] ?? "",
    });
  expect((await readList("names")).map(({name}) => name)).toEqual(["first.gif", "second.webp"]);
  expect((await readList("other")).map(({name}) => name)).toEqual(["second.webp"]);
  await expect(readList("damaged")).rejects.toThrow("Could not read the copied files.");
  await expect(readList("x".repeat(65_537))).rejects.toThrow("Copy up to eight files at a time.");
});
