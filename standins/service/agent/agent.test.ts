import {spawnSync} from "node:child_process";
import {randomUUID} from "node:crypto";
import {mkdtempSync, rmSync, writeFileSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {expect, onTestFinished, test} from "vitest";
import {messages} from "../conversation/messages.ts";
import {rooms} from "../projects/rooms.ts";
import {startTestService} from "../testing/client.ts";
import {collaboration} from "../workspace/collaboration.ts";
import {repositories, repositoryFile} from "../workspace/repositories.ts";
import {COMMANDS} from "./commands.ts";

async function openProject() {
  const {service, request, post} = await startTestService();
  const {token, user} = service.signIn("ada@lumora.test", "Ada");
  const created = (await request("POST", "/rooms", token, {name: "Pond", template: "blank"})).body.room;
  const {room} = rooms(service.core).accessFor(user, created.id);
  const lastMessage = () => messages(service.core).list(room).at(-1);

  /** Resolves with the finished reply. */
  async function ask(content: string) {
    const draft = {clientId: randomUUID(), threadId: created.threads[0].id, modelId: created.models[0].id};
    await post(`/rooms/${room.id}/messages`, token, {...draft, content, askAgent: true});
    await expect.poll(() => lastMessage()?.completedAt).toBeDefined();
    return lastMessage();
  }
  return {core: service.core, room, ask, files: () => collaboration(service.core).readFiles(room)};
}

test("ordinary sentences trigger nothing and get the list of commands", async () => {
  const {ask, files} = await openProject();
  for (const content of ["Fix the failing test", "What does index.html do?", "Why /fail?", "/failure"]) {
    const reply = await ask(content);
    expect(reply).toMatchObject({status: "complete", content: expect.stringContaining("scripted")});
    for (const {name} of COMMANDS) expect(reply?.content).toContain(name);
  }
  expect(await files()).toEqual({});
  expect(await ask("/fail")).toMatchObject({status: "error", tools: [{exitCode: 1, status: "error"}]});
});

test.each(["Build a landing page", "create a habit tracker.", "Plan the first version of our product"])(
  "the test results reported for “%s” are what its files really produce",
  async suggestion => {
    const {ask, files} = await openProject();
    const reply = await ask(suggestion);
    const folder = mkdtempSync(join(tmpdir(), "lumora-sample-"));
    onTestFinished(() => rmSync(folder, {recursive: true}));

    const exitCodes: unknown[] = [];
    for (const {name, input = "", output = "", exitCode} of reply?.tools ?? []) {
      if (name === "write") writeFileSync(join(folder, JSON.parse(input).path), JSON.parse(input).content);
      if (name === "edit") {
        const {path} = JSON.parse(input);
        writeFileSync(join(folder, path), (await files())[path] ?? "");
      }
      if (name !== "bash") continue;
      const args = ["--test-reporter=spec", ...input.split(" ").slice(1)];
      const real = spawnSync(process.execPath, args, {cwd: folder, encoding: "utf8", env: {NO_COLOR: "1"}});
      expect(real.status).toBe(exitCode);
      for (const line of output.split("\n"))
        expect(real.stdout).toContain(line.replace(/ \([\d.]+ms\)$|AssertionError/, "").trim());
      exitCodes.push(exitCode);
    }
    expect(exitCodes).toEqual([1, 0]);
    expect(await files()).toHaveProperty(["index.html"]);
  },
);

test("in a repository project the agent sees the text files, and declines to build", async () => {
  const {core, room, ask, files} = await openProject();
  repositories(core).create(room, [
    repositoryFile("README.md", "# Pond"),
    repositoryFile("logo.png", Buffer.from([0x89, 0x50, 0])),
    repositoryFile("latest", "README.md", "120000"),
  ]);
  expect(await ask("Hello")).toMatchObject({tools: [{output: "README.md"}]});
  expect((await ask("/landing"))?.content).toContain("can read but not change");
  expect(await files()).toEqual({});
});

test("sub-agents run concurrently, nest, and own their tool calls", async () => {
  const {agents = [], tools = []} = (await (await openProject()).ask("/agents")) ?? {};
  const nameOf = (id: unknown) => agents.find(agent => agent.id === id)?.name;
  // The nested agents start after all three roots, so the roots must have overlapped.
  expect(agents.map(({name, parentId, status}) => [name, nameOf(parentId), status])).toEqual([
    ["Researcher", undefined, "complete"],
    ["Code reviewer", undefined, "complete"],
    ["Link checker", undefined, "error"],
    ["Reader", "Researcher", "complete"],
    ["Reader", "Researcher", "complete"],
  ]);
  expect(new Set(tools.map(({agentId}) => agentId))).toEqual(new Set(agents.map(({id}) => id)));
});
