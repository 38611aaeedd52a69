import {existsSync, readFileSync, rmSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test} from "vitest";
import {setUpGithub} from "../testing/github-setup.ts";

const CREATE = /\/repositories\/private$/;
const PUSH = /\/git-receive-pack$/;

async function setUp() {
  const github = await setUpGithub();
  const project = github.workshop.repository("engine", {"a.txt": "a"});
  project.write({"a.txt": "uncommitted"});
  const pushes = () => github.requestsTo("?service=git-receive-pack").filter(({status}) => status === 200);
  return {...github, project, pushes, creation: github.creationOf(project.path)};
}

test("lost responses cause neither a second repository, nor a new snapshot, nor a second push", async () => {
  const {service, create, project, creation, requestsTo, pushes, remote} = await setUp();
  service.injectFault("POST", CREATE, {disconnect: "after"});
  service.injectFault("POST", PUSH, {disconnect: "after", times: Infinity});
  await expect(create(project.path)).rejects.toMatchObject({publicCode: "GITHUB_NETWORK"});
  const {working} = JSON.parse(readFileSync(creation.captureFile, "utf8"));

  await create(project.path);

  const [first, second] = requestsTo("/repositories/private");
  expect(second?.body).toEqual(first?.body);
  expect(remote().git("for-each-ref", "--format=%(objectname)", "refs/heads/tobble")).toBe(working.commit);
  expect(pushes()).toHaveLength(1);
});

test("a push with an unknown outcome is never repeated", async () => {
  const {service, create, project, pushes} = await setUp();
  service.injectFault("POST", PUSH, {respond: {status: 502}});

  await expect(create(project.path)).rejects.toThrow("The push result is unresolved.");
  await expect(create(project.path)).rejects.toThrow("A previous push is unresolved.");

  expect(pushes()).toHaveLength(1);
  expect(project.git("remote")).toBe("");
});

test("keeps the receipt when cancelled right after creation, and never overwrites a remote ref", async () => {
  const {desktop, client, create, project, requestsTo, remote, workshop} = await setUp();
  const controller = new AbortController();
  const createPrivate: typeof client.createPrivate = (...args) =>
    client.createPrivate(...args).finally(() => controller.abort());
  await expect(
    desktop.repository.createPrivate(project.path, "engine", {
      client: {createPrivate},
      signal: controller.signal,
    }),
  ).rejects.toMatchObject({name: "AbortError"});
  const other = workshop.repository("other", {"b.txt": "b"});
  other.git("push", remote().path, "main");

  await expect(create(project.path)).rejects.toThrow("Remote history changed. No ref was overwritten.");

  expect(requestsTo("/repositories/private")).toHaveLength(1);
  expect(remote().git("for-each-ref", "--format=%(objectname)")).toBe(other.git("rev-parse", "HEAD"));
});

test("stops when the project changes during creation, and refuses to resume with another snapshot", async () => {
  const {service, create, project, remote} = await setUp();
  service.injectFault("POST", CREATE, {run: () => project.write({"a.txt": "edited meanwhile"})});

  await expect(create(project.path)).rejects.toMatchObject({code: "SOURCE_CHANGED"});
  await expect(create(project.path)).rejects.toThrow(
    "belongs to a different account, project, name or snapshot",
  );

  expect(remote().git("for-each-ref")).toBe("");
});

test("resumes a creation whose records identify the project as earlier versions did", async () => {
  const {service, create, project, creation} = await setUp();
  service.injectFault("POST", CREATE, {respond: {status: 503}});
  await expect(create(project.path)).rejects.toThrow();
  for (const file of [creation.intentFile, creation.captureFile]) {
    const record = JSON.parse(readFileSync(file, "utf8"));
    writeFileSync(file, JSON.stringify({...record, fingerprint: "derived from the index"}));
  }
  project.git("branch", "other");
  await expect(create(project.path)).rejects.toThrow("belongs to a different account");
  project.git("branch", "--delete", "other");

  await create(project.path);

  expect(project.git("remote")).toBe("origin");
});

test("an editor that refreshes the index of the new checkout does not interrupt the creation", async () => {
  const {service, create, plainFolder} = await setUpGithub();
  const {path, git} = plainFolder({"a.txt": "a"});
  const refresh = () => existsSync(join(path, ".git")) && git("status");
  service.injectFault("GET", /\/identity$/, {times: Infinity, run: refresh});

  await create(path);

  expect(git("remote")).toBe("origin");
});

test("refuses a damaged capture, but replaces copies that were never recorded", async () => {
  const {service, create, project, creation, remote} = await setUp();
  service.injectFault("POST", CREATE, {respond: {status: 503}});
  await expect(create(project.path)).rejects.toMatchObject({publicCode: "GITHUB_SERVICE"});
  const bundle = join(creation.path, "history.bundle");
  writeFileSync(bundle, readFileSync(bundle).reverse());

  await expect(create(project.path)).rejects.toThrow("The preserved project capture changed.");

  rmSync(creation.captureFile);
  const attempts = await Promise.allSettled([create(project.path), create(project.path)]);
  expect(attempts.flatMap(attempt => (attempt.status === "rejected" ? attempt.reason.code : []))).toEqual([
    "BUSY",
  ]);
  expect(remote().git("rev-parse", "main")).toBe(project.git("rev-parse", "main"));
});
