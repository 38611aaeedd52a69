import {spawnSync} from "node:child_process";
import {expect, test} from "vitest";
import {rooms} from "../projects/rooms.ts";
import {startTestService} from "../testing/client.ts";
import {cloudWorkspaces} from "./cloud-workspaces.ts";
import {repositories, repositoryFile} from "./repositories.ts";

async function startProject() {
  const {service, request} = await startTestService();
  const {core} = service;
  const {token, user} = service.signIn("ada@lumora.test", "Ada");
  const room = rooms(core).create(user, "Tides");
  repositories(core).create(room, [repositoryFile("a.txt", "one")], "bundle");
  return {
    core,
    access: rooms(core).accessFor(user, room.id),
    room,
    get: async (path: string) => (await request("GET", `/rooms/${room.id}${path}`, token)).body,
    post: (path: string, body: object) => request("POST", `/rooms/${room.id}${path}`, token, body),
    download: (path: string) =>
      fetch(`${service.address()}/api/rooms/${room.id}${path}`, {
        headers: {Authorization: `Bearer ${token}`},
      }),
  };
}

test("edits and conflict choices need the latest version, and older versions stay readable", async () => {
  const {core, room, get, post, download} = await startProject();
  const read = async ({bundleSha256}: {bundleSha256: string}) =>
    (await download(`/repository/file?path=a.txt&bundleSha256=${bundleSha256}`)).text();
  const {reference: base} = await get("/repository");
  const edit = {base, path: "a.txt", content: "two", mode: "100644"};
  expect((await post("/repository/edit", edit)).status).toBe(200);
  expect((await post("/repository/edit", edit)).status).toBe(409);
  expect(await read(base)).toBe("one");

  repositories(core).reportConflict(room, "Mira", repositoryFile("a.txt", "three"));
  const {reference, conflicts} = await get("/repository");
  const choose = (base: object) =>
    post(`/repository/conflicts/${conflicts[0].id}`, {base, resolution: "incoming"});
  expect((await choose(base)).status).toBe(409);
  await choose(reference);
  expect(await read((await get("/repository")).reference)).toBe("three");
});

test("a knowledge write applies once per operation id, which cannot be reused for other content", async () => {
  const {core, post} = await startProject();
  const page = {
    pageId: core.uuid(),
    baseRevision: 0,
    parentId: null,
    title: "Plan",
    body: "",
    archived: false,
  };
  const write = {...page, operationId: core.uuid(), summary: "Created page"};
  const first = await post("/memory/writes", write);
  expect(await post("/memory/writes", write)).toEqual(first);
  expect((await post("/memory/writes", {...write, body: "Other"})).status).toBe(400);
  expect((await post("/memory/writes", {...write, operationId: core.uuid()})).status).toBe(409);
});

test("a cloud workspace recovers from a crash and exports a real archive", async () => {
  const {core, access, room, get, post, download} = await startProject();
  await post("/cloud-workspace", {requestId: core.uuid(), expectedProjectRevision: room.revision});
  cloudWorkspaces(core).crash(access, "The computer was lost.");
  const {id, revision} = (await get("/cloud-workspace")).workspace;
  const retry = (expectedRevision: number) =>
    post(`/cloud-workspace/${id}/actions`, {requestId: core.uuid(), expectedRevision, action: "retry"});
  expect((await retry(revision - 1)).status).toBe(409);
  expect((await retry(revision)).body.state).toBe("starting");

  const input = await (await download(`/cloud-workspace/${id}/export`)).bytes();
  expect(String(spawnSync("tar", ["-xzOf", "-", "a.txt"], {input}).stdout)).toBe("one");
});
