import {mkdir, mkdtemp, rm, writeFile} from "node:fs/promises";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {expect, onTestFinished, test} from "vitest";
import {startTestService} from "../testing/client.ts";

test("serves static files, falls back to index.html and blocks path traversal", async () => {
  const outer = await mkdtemp(join(tmpdir(), "lumora-pages-"));
  onTestFinished(() => rm(outer, {recursive: true}));
  const folder = join(outer, "interface");
  await mkdir(folder);
  await writeFile(join(outer, "secret.txt"), "secret");
  await writeFile(join(folder, "index.html"), "<h1>Lumora</h1>");
  await writeFile(join(folder, "main.js"), "start()");
  const {service} = await startTestService({interfaceFolder: folder});
  const get = async (path: string, accept = "*/*") => {
    const response = await fetch(`${service.address()}${path}`, {headers: {Accept: accept}});
    return [response.status, response.headers.get("content-type")?.split(";")[0], await response.text()];
  };
  const page = [200, "text/html", "<h1>Lumora</h1>"];
  expect(await get("/")).toEqual(page);
  expect(await get("/join/access_1.2", "text/html,*/*")).toEqual(page);
  expect(await get("/main.js")).toEqual([200, "text/javascript", "start()"]);
  expect((await get("/missing.js"))[0]).toBe(404);
  for (const path of ["/..%2fsecret.txt", "/%2e%2e/secret.txt", "/x/..%2f..%2fsecret.txt"])
    expect((await get(path))[0]).toBe(404);
});
