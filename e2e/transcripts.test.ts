/*
 * Tests how the renderer reads local Claude sessions through the app. Two sessions are written to
 * a temporary agent home; the page then discovers their project, reads its history, lists the
 * archive and reads each listed source. The archive is asked for twice, before and after the
 * account token is set, and the first attempt has to fail.
 */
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
  const row = (content: string) => ({type: "user", message: {role: "user", content}});
  // The exclamation mark counts as part of the password: the text comes back as "Use
  // password=[redacted]", without it.
  agents.claude(uuid(1), [row("Use password=hunter2!")]);
  // These once took forever to redact, and kept all other conversations waiting.
  const slowTexts = [
    `docker run -e TLS_CERT=${"a1B2c3D4".repeat(25)} -p 3000:3000 app`,
    `${"4c0f".repeat(50)} --value x`,
    `login(${"a".repeat(140)}`,
  ];
  agents.claude(uuid(2), slowTexts.map(row));

  const desktop = await launchDesktop({
    home: agents.home,
    program: await programWithPage("<!doctype html><title>Lobby</title>"),
    env: {CLAUDE_CONFIG_DIR: "", CODEX_HOME: ""},
  });
  const page = await desktop.window();
  const invoke = (request: string): Promise<unknown> => page.evaluate(`orbelle.${request}`);
  const {projects} = Object(await invoke("discoverProjects()"));
  // Already a quoted JSON literal, so the calls below insert it without adding quotes.
  const id = JSON.stringify(projects[0].checkouts[0].id);
  const {threads} = Object(await invoke(`readProjectHistory(${id})`));
  expect(threads).toContainEqual(expect.objectContaining({title: "Use password=[redacted]"}));

  const list = () => invoke(`listProjectHistoryArchive(${id}, {})`);
  expect(await list()).toMatchObject({error: {code: "ACCOUNT_CHANGED"}});
  await invoke("setAccountToken('a-new-token')");
  const {value} = Object(await list());
  // A null cursor means that no further page follows, so the loop below sees all sources.
  expect(value).toMatchObject({issues: [], nextCursor: null});
  const contents = new Map<string, unknown>();
  for (const {sessionId, reference} of value.sources) {
    const request = JSON.stringify({source: reference});
    const response = Object(await invoke(`readProjectHistoryArchive(${id}, ${request})`));
    expect(response).toMatchObject({ok: true, value: {complete: true}});
    contents.set(
      sessionId,
      response.value.records.map(
        (record: {data: {message: {content: string}}}) => record.data.message.content,
      ),
    );
  }
  // Compares by session id, so the order of the sources does not matter, while an extra or missing
  // session fails. The slow texts must come back unchanged and in order.
  expect(Object.fromEntries(contents)).toEqual({
    [uuid(1)]: ["Use password=[redacted]"],
    [uuid(2)]: slowTexts,
  });
});
