/*
 * Runs whole copies against a test service and a fake archive, then checks what was stored, which
 * requests were sent and what the result reports. Most tests build a file, call the copy from
 * setUp, change the file or queue a fault, and often copy again to see how the second run
 * continues. Service faults are injected by method and path, while archive errors are queued on
 * the fake. The last test calls the fragment joining directly.
 */
import {describe, expect, onTestFinished, test, vi} from "vitest";
import {listOf} from "#shared/service/fields.ts";
import {
  discovery,
  FOLDER,
  TRANSCRIPT_CAPABILITY,
  testCheckout,
} from "#src/lib/lobby/local-import/testing/import-fixtures.ts";
import type {Fault} from "#standins/service/http/request-log.ts";
import {importedSources} from "#standins/service/imports/imported-sources.ts";
import {rooms} from "#standins/service/projects/rooms.ts";
import {startTestService} from "#standins/service/testing/client.ts";
import {
  type FakeSessionFile,
  fakeArchive,
  MALFORMED_LINE,
  testRecord,
  UNFINISHED_LINE,
} from "../testing/fake-archive.ts";
import {createTranscriptApiClient} from "../transcript-protocol.ts";
import {isCleanTranscriptResult} from "../transcript-result.ts";
import {reassembleFragments} from "./record-fragments.ts";
import {runTranscriptCopy, type TranscriptCopyInput} from "./transcript-copier.ts";

const session = (sessionId: string, ...lines: unknown[]): FakeSessionFile => ({sessionId, lines});
/**
 * Builds a fault that answers with the given status for the next `times` matching requests, after
 * which the service behaves normally again.
 */
const reject = (status: number, code?: string, times = 1): Fault => ({
  respond: {status, body: {code}},
  times,
});

/**
 * Creates one signed-in user, one room and an archive holding the given files. A test that keeps a
 * reference to a file can change it between two copies.
 */
async function setUp(...files: FakeSessionFile[]) {
  const {service} = await startTestService({insecure: true});
  const {token, user} = service.signIn("ada@lumora.test", "Ada");
  const room = rooms(service.core).create(user, "Tidepool");
  const sources = importedSources(service.core);
  const archive = fakeArchive(files);
  const waits: number[] = [];
  return {
    service,
    sources,
    archive,
    waits,
    copy(overrides: Partial<TranscriptCopyInput> = {}) {
      // Clears the log first, so that the batches and completions read later belong to the latest
      // copy alone.
      service.requests.length = 0;
      return runTranscriptCopy({
        roomId: room.id,
        checkoutPath: FOLDER,
        isLinked: () => true,
        bridge: archive.bridge,
        api: createTranscriptApiClient({serverUrl: service.address(), token}),
        capability: TRANSCRIPT_CAPABILITY,
        isSameAccount: () => true,
        // Records each requested pause instead of sleeping, which keeps retries instant and lets a
        // test compare the exact waits.
        wait: async ms => void waits.push(ms),
        ...overrides,
      });
    },
    /** The records' data, by source. */
    stored: () =>
      Object.fromEntries(
        sources
          .list(room)
          .map(({key, stream}) => [key.agentId || key.sessionId, stream.records.map(({data}) => data)]),
      ),
    /** The sizes of the last run's accepted batches. */
    batches: () =>
      service.requests
        .filter(({path, status}) => path.endsWith("/records") && status === 200)
        .map(({body}) => listOf(body, "records").length),
    completions: () => service.requests.filter(({path}) => path.endsWith("/complete")).map(({body}) => body),
  };
}

test.for([
  ["cannot be read", () => Promise.reject(new Error("The disk is gone."))],
  ["are malformed", async () => JSON.parse(`{"mirrors": null}`)],
] as const)("copies everything, but not as a clean run, if the hints %s", async ([, readTranscriptHints]) => {
  // One hint reader rejects and the other returns null for the mirrors. Both are treated as an
  // unreadable ledger, which adds one issue but does not stop the copy.
  const {copy, stored, archive} = await setUp(session("a", 1));
  const result = await copy({bridge: {...archive.bridge, readTranscriptHints}});
  expect(result.issues).toEqual([{tool: "codex", code: "UNREADABLE_SOURCE"}]);
  expect(stored()).toEqual({a: [1]});
});

describe("continuing a source", () => {
  test("skips an unchanged file, and sends only the anchor and the new records of a grown one", async () => {
    const file = session("a", 1, 2, 3, 4, 5, 6, 7);
    const {copy, stored, batches, service} = await setUp(file);
    expect(isCleanTranscriptResult(await copy())).toBe(true);
    // Seven records go out as a full batch of five and a rest of two.
    expect(batches()).toEqual([5, 2]);

    expect(await copy()).toMatchObject({total: 0, skipped: {alreadyCopied: 1}});
    // The single request is the lookup of stored sources; nothing is opened for a file that is
    // already copied.
    expect(service.requests).toHaveLength(1);

    file.lines.push(8, 9);
    expect(await copy()).toMatchObject({total: 1, copied: 1});
    // The batch of three is the anchor, record 7, followed by the new records 8 and 9. The stored
    // list shows that the anchor is not added twice.
    expect([batches(), stored()]).toEqual([[3], {a: file.lines}]);
  });

  test.each([
    ["edited in place", [1, 2, "x", 4]],
    ["truncated", ["x"]],
  ])("restarts a file that was %s", async (_, lines) => {
    const file = session("a", 1, 2, 3);
    const {copy, stored} = await setUp(file);
    await copy();
    // Changes the object that the archive already holds. In both cases the stored record 3 is no
    // longer at its old place, so the stored list must equal the new lines with nothing left of
    // the old ones.
    Object.assign(file, {lines, version: 1});
    expect(isCleanTranscriptResult(await copy())).toBe(true);
    expect(stored()).toEqual({a: lines});
  });

  test("skips a malformed line, even as the anchor, and stops before an unfinished one", async () => {
    const file = session("a", 1, MALFORMED_LINE, UNFINISHED_LINE);
    const {copy, stored, completions} = await setUp(file);
    expect(await copy()).toMatchObject({copied: 1, stillWriting: 1});
    // Completion reaches byte 200, the end of the two finished lines, and leaves out the
    // unfinished third.
    expect(completions()).toMatchObject([{reason: "incomplete-record", through: 200}]);
    // Replaces the unfinished line with two whole ones. The malformed line is now the last one
    // stored, so the second run has to continue from it.
    file.lines.splice(2, 1, 3, 4);
    expect(isCleanTranscriptResult(await copy())).toBe(true);
    expect(stored()).toEqual({a: [1, "skipped", 3, 4]});
  });

  test("leaves a file that keeps changing for the next run", async () => {
    const {copy, archive, completions} = await setUp(session("a", 1));
    // Three changes are exactly the limit in copySource: the third ends the pass as source-active
    // instead of causing another restart, so the file counts as still being written and not as
    // failed.
    archive.errors.read.push("SOURCE_CHANGED", "SOURCE_CHANGED", "SOURCE_CHANGED");
    expect(await copy()).toMatchObject({stillWriting: 1, failed: []});
    expect(completions()).toMatchObject([{reason: "source-active"}]);
  });

  test("halves a batch that the service finds too large", async () => {
    const {copy, sources, batches} = await setUp(session("a", 1, 2, 3, 4, 5));
    sources.setLimits({maxRecordsPerRequest: 3});
    await copy();
    // The refused batch of five is absent because only accepted requests are counted.
    expect(batches()).toEqual([3, 2]);
  });
});

describe("service failures", () => {
  const busy = {respond: {status: 429, headers: {"Retry-After": "120"}}};
  // Each row gives the fault, the expected waits in milliseconds and the failure messages. One
  // message means that only the first session failed and the other was still copied; two mean that
  // the whole run ended and every unfinished session was reported.
  test.each<[string, Fault, number[], string[]]>([
    ["three 503s", reject(503, undefined, 3), [1000, 3000, 9000], []],
    ["four 503s", reject(503, undefined, 4), [1000, 3000, 9000], ["server error"]],
    ["six 429s", {...busy, times: 6}, Array(5).fill(30_000), ["server busy"]],
    ["a lost response", {disconnect: "after"}, [1000], []],
    ["no network", {disconnect: "before", times: 4}, [1000, 3000, 9000], Array(2).fill("server unreachable")],
    ["a replaced stream", reject(409, "STREAM_MISMATCH", 3), [], []],
    ["an endlessly replaced stream", reject(409, "STREAM_MISMATCH", 4), [], ["changed while copying"]],
    ["a private key", reject(422), [], ["contains a private key"]],
    ["a deleted project", reject(404), [], Array(2).fill("this project is no longer available")],
  ])("%s", async (_, fault, expectedWaits, messages) => {
    const {copy, service, waits} = await setUp(session("a", 1, 2), session("b", 1));
    service.injectFault("POST", /\/records$/, fault);
    const {failed, copied} = await copy();
    expect([waits, failed.map(({message}) => message), copied]).toEqual([
      expectedWaits,
      messages,
      2 - messages.length,
    ]);
  });

  test.each([
    [1, false],
    [2, true],
  ])("%i gaps at one position restart the stream: %s", async (gaps, restarts) => {
    const {copy, service} = await setUp(session("a", 1));
    service.injectFault("POST", /\/records$/, reject(409, "RECORD_GAP", gaps));
    expect(await copy()).toMatchObject({copied: 1});
    // The field is sent only when a restart names the stream it replaces, so searching the whole
    // log tells a restart from a plain reopen.
    expect(JSON.stringify(service.requests).includes("expectedStream")).toBe(restarts);
  });

  test("a request without a response times out and is retried", async () => {
    const {copy, service, waits, stored} = await setUp(session("a", 1));
    let timer = new AbortController();
    // Hands out a signal that the test can abort, so no real time has to pass. Each call replaces
    // `timer`, and the fault below therefore aborts the latest one.
    const timeouts = vi.spyOn(AbortSignal, "timeout").mockImplementation(() => {
      timer = new AbortController();
      return timer.signal;
    });
    const response = Promise.withResolvers<void>();
    // Releases the held response even if the test fails, and puts the real timeout back for later
    // tests.
    onTestFinished(() => {
      response.resolve();
      timeouts.mockRestore();
    });
    service.injectFault("POST", /\/records$/, {
      run: () => timer.abort(new DOMException("Timed out", "TimeoutError")),
      delay: response.promise,
    });
    expect(isCleanTranscriptResult(await copy())).toBe(true);
    expect([waits, stored()]).toEqual([[1000], {a: [1]}]);
  });

  test("a 401 stops the run without a failure", async () => {
    const {copy, service} = await setUp(session("a", 1));
    service.injectFault("PUT", /imported-sources/, reject(401));
    expect(await copy()).toMatchObject({stopped: true, failed: []});
  });
});

// Three different listing errors can be overcome in one run, but a second INVALID_REQUEST or a
// fourth error of one kind cannot. No session is known at that point, so the run reports a single
// failure.
test.each([
  [["ACCOUNT_CHANGED", "CURSOR_EXPIRED", "INVALID_REQUEST"], []],
  [["INVALID_REQUEST", "INVALID_REQUEST"], ["FOLDER_UNAVAILABLE"]],
  [Array(4).fill("ACCOUNT_CHANGED"), ["UNREADABLE"]],
  [Array(4).fill("SOURCE_CHANGED"), ["CHANGED"]],
])("listing errors %j end in the failures %j", async (errors, codes) => {
  const {copy, archive} = await setUp(session("a", 1));
  archive.errors.list.push(...errors);
  expect((await copy()).failed.map(({code}) => code)).toEqual(codes);
});

test.each([
  [false, 0],
  [true, 1],
])("copies only from a folder that is linked: %s", async (isLinked, copied) => {
  const {copy, archive} = await setUp(session("a", 1));
  const discoverProjects = async () => discovery(testCheckout());
  const result = await copy({bridge: {...archive.bridge, discoverProjects}, isLinked: () => isLinked});
  expect(result).toMatchObject({copied, failed: isLinked ? [] : [{code: "FOLDER_UNAVAILABLE"}]});
});

describe("sub-agents", () => {
  const boundary = {type: "event_msg", payload: {type: "task_started"}};
  const fork = (line4: unknown) => ({
    ...session("child", 1, 2, 3, line4, 5),
    agent: {agentId: "child", parentSessionId: "a", ownHistoryStartLine: 4},
  });

  test.each([
    ["folds", boundary, [1, {omitted: "inherited-parent-history", firstLine: 2, lastLine: 3}, boundary, 5]],
    ["keeps, without a boundary,", 4, [1, 2, 3, 4, 5]],
  ])("%s the history that a fork inherited", async (_, line4, child) => {
    const {copy, stored} = await setUp(session("a", 1), fork(line4));
    // The total stays 1 because a sub-agent is counted with its parent session.
    expect(await copy()).toMatchObject({total: 1, copied: 1});
    expect(stored()).toMatchObject({child});
  });

  test("links a sub-agent by its first record, and drops mirrors, orphans and invalid ids", async () => {
    const child = (id: string, parent: string) => ({
      ...session(id, {type: "session_meta", payload: {id, parent_thread_id: parent}}),
      subagent: true,
    });
    const {copy, stored} = await setUp(
      session("a", 1),
      child("b", "a"),
      session("mirror", 1),
      child("c", "mirror"),
      session("not valid", 1),
    );
    const mirrors = [{codexSessionId: "mirror", claudeSessionId: null}];
    const {skipped} = await copy({hints: {ledger: "read", mirrors, codexTitles: {}}});
    // The two out of scope are "c", whose parent was dropped as a mirror, and the id with a space.
    // "b" is stored before "a" because sub-agents are sent first.
    expect([skipped, Object.keys(stored())]).toMatchObject([{mirrored: 1, outOfScope: 2}, ["b", "a"]]);
  });
});

test("joins fragments once each, and marks a record whose fragments are out of order", () => {
  const fragment = (data: string, characterOffset: number, complete: boolean) =>
    ({
      ...testRecord(1, data),
      id: data,
      kind: "record-fragment",
      fragment: {
        format: "sanitized-json",
        recordKind: "message",
        characterOffset,
        characterEnd: 0,
        totalCharacters: 0,
        complete,
      },
    }) as const;
  // The tail's offset of 3 is the length of "[1,", so the two join without a hole into "[1,2]".
  // The repeated head must not be added again.
  const [head, tail] = [fragment("[1,", 0, false), fragment("2]", 3, true)];
  expect(reassembleFragments([head, head, tail])).toMatchObject([{kind: "message", data: [1, 2]}]);
  expect(reassembleFragments([tail, head])).toMatchObject([
    {kind: "unsupported", data: {message: "Part of a long saved message is still loading."}},
  ]);
});
