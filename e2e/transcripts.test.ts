import {writeFileSync} from "node:fs";
import {join} from "node:path";
import {expect, onTestFinished, test} from "vitest";
import {makeAgentHome, uuid} from "#shell/transcripts/testing/sessions.ts";
import {launchDesktop} from "./support/desktop.ts";
import {programWithPage} from "./support/page-program.ts";

test("the renderer discovers a local project and reads its redacted transcripts", async () => {
  const agents = makeAgentHome();
  onTestFinished(() => agents[Symbol.dispose]());
  writeFileSync(join(agents.home, ".claude.json"), JSON.stringify({projects: {[agents.checkout]: {}}}));
  agents.claude(uuid(1), [{type: "user", message: {role: "user", content: "Use password=hunter2!"}}]);

  const desktop = await launchDesktop({
    home: agents.home,
    program: await programWithPage("<!doctype html><title>Lobby</title>"),
    env: {CLAUDE_CONFIG_DIR: "", CODEX_HOME: ""},
  });
  const page = await desktop.window();
  const invoke = (request: string): Promise<unknown> => page.evaluate(`orbelle.${request}`);
  const {projects} = Object(await invoke("discoverProjects()"));
  const id = JSON.stringify(projects[0].checkouts[0].id);
  expect(await invoke(`readProjectHistory(${id})`)).toMatchObject({
    threads: [{title: "Use password=[redacted]"}],
  });

  const list = () => invoke(`listProjectHistoryArchive(${id}, {})`);
  expect(await list()).toMatchObject({error: {code: "ACCOUNT_CHANGED"}});
  await invoke("setAccountToken('a-new-token')");
  const {value} = Object(await list());
  expect(value).toMatchObject({sources: [{sessionId: uuid(1)}], issues: [], nextCursor: null});
  const request = JSON.stringify({source: value.sources[0].reference});
  expect(await invoke(`readProjectHistoryArchive(${id}, ${request})`)).toMatchObject({
    ok: true,
    value: {records: [{data: {message: {content: "Use password=[redacted]"}}}], complete: true},
  });
});
