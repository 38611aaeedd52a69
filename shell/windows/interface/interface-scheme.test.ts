import {mkdir, readFile, symlink, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {fileURLToPath} from "node:url";
import {afterEach, beforeEach, expect, test} from "vitest";
import {makePrivateFolder, removePrivateFolder} from "#shared/files/plain-files.ts";
import type {ActiveInterfaceRoot} from "./interface-files.ts";
import {contentPolicy, serveInterface} from "./interface-scheme.ts";

let folder: string;
let pinned: ActiveInterfaceRoot | null;
let request: (address: string) => Promise<Response>;

beforeEach(async () => {
  folder = await makePrivateFolder("lumora-test-");
  const files = {
    "built-in/index.html": "built-in page",
    "built-in/assets/app-1.js": "built-in script",
    "built-in/avatars/a b.webp": "avatar",
    "update/index.html": "new page",
    "update/avatars/a b.webp": "unlisted",
    "secret.txt": "secret",
  };
  for (const [path, text] of Object.entries(files)) {
    await mkdir(join(folder, path, ".."), {recursive: true});
    await writeFile(join(folder, path), text);
  }
  await symlink("../../secret.txt", join(folder, "built-in/assets/link.js"));
  pinned = null;
  serveInterface(
    {
      handle(_scheme, handler) {
        request = async address => handler(new Request(address));
      },
    },
    {
      serverUrl: "https://service.example:8443",
      collaborationUrl: "wss://service.example:8443/collaboration",
      bundledRoot: join(folder, "built-in"),
      pinnedRoot: () => pinned,
      net: {
        fetch: async input => {
          const path = fileURLToPath(String(input));
          return new Response(await readFile(path), {headers: {"Content-Type": "text/x-test"}});
        },
      },
    },
  );
});
afterEach(() => removePrivateFolder(folder));

test("serves documents uncached with the content security policy, and other files with their own headers", async () => {
  const page = await request("kivoapp://app/?project=a");
  expect([page.status, await page.text()]).toEqual([200, "built-in page"]);
  expect(page.headers.get("cache-control")).toBe("no-store");
  const script = await request("kivoapp://app/assets/app-1.js");
  expect(await script.text()).toBe("built-in script");
  expect(Object.fromEntries(script.headers)).toEqual({
    "content-type": "text/x-test",
    "content-security-policy": contentPolicy(
      "https://service.example:8443",
      "wss://service.example:8443/collaboration",
    ),
    "x-content-type-options": "nosniff",
  });
});

test("serves listed files from the update and the rest from the built-in interface", async () => {
  pinned = {version: "2.0.0", dir: join(folder, "update"), files: new Set(["index.html"])};
  const texts = ["index.html", "avatars/a%20b.webp"].map(async path =>
    (await request(`kivoapp://app/${path}`)).text(),
  );
  expect(await Promise.all(texts)).toEqual(["new page", "avatar"]);
});

test.each([
  ["kivoapp://other/index.html", 404, "Not found"],
  ["kivoapp://app/missing.js", 404, "Not found"],
  ["kivoapp://app/assets", 404, "Not found"],
  ["kivoapp://app/assets/link.js", 404, "Not found"],
  ["kivoapp://app/..%2Fsecret.txt", 400, "Invalid path"],
  ["kivoapp://app/..%5Csecret.txt", 400, "Invalid path"],
  ["kivoapp://app/index.html%00", 400, "Invalid path"],
  ["kivoapp://app/%E0%A4%A", 400, "Invalid path"],
  ["kivoapp://app//index.html", 400, "Invalid path"],
])("rejects %s", async (address, status, text) => {
  const response = await request(address);
  expect([response.status, await response.text()]).toEqual([status, text]);
});

test.each([
  ["https://service.example/api", "https://service.example wss://service.example"],
  ["http://127.0.0.1:3001", "http://127.0.0.1:3001 ws://127.0.0.1:3001"],
])("the policy allows requests and sockets to the service %s", (serverUrl, sources) => {
  const collaboration = "wss://service.example/collaboration";
  expect(contentPolicy(serverUrl, collaboration).split("; ")).toContain(
    `connect-src 'self' ${sources} ${collaboration}`,
  );
});
