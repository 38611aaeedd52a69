import {expect, test, vi} from "vitest";
import {redactSecrets} from "#shared/project-history.ts";
import {makeAgentHome, uuid} from "../testing/sessions.ts";
import {listAll, openArchive, readAll} from "./testing/archive.ts";

vi.mock(import("#shared/project-history.ts"), {spy: true});
vi.mock(import("#shell/threads/time-limit.ts"), async original => {
  const {runWithTimeLimit} = await original();
  return {runWithTimeLimit: (_timeout, work) => runWithTimeLimit(2_000, work)};
});

test("a session whose redaction takes too long fails alone", async () => {
  // Takes exponential time.
  vi.mocked(redactSecrets).mockImplementation(text => text.replace(/^(?:a+)+$/, ""));
  using agents = makeAgentHome();
  for (const [index, text] of ["First", `${"a".repeat(60)}!`, "Last"].entries())
    agents.claude(uuid(index + 1), [{type: "user", message: {role: "user", content: text}}]);
  const archive = openArchive(agents);
  const {sources} = await listAll(archive);
  const outcomes = new Map<string, unknown>();
  for (const source of sources)
    outcomes.set(
      source.sessionId,
      await readAll(archive, source).then(
        ({records}) => records[0]?.data,
        error => error.code,
      ),
    );
  expect(Object.fromEntries(outcomes)).toMatchObject({
    [uuid(1)]: {message: {content: "First"}},
    [uuid(2)]: "UNREADABLE_SOURCE",
    [uuid(3)]: {message: {content: "Last"}},
  });
});
