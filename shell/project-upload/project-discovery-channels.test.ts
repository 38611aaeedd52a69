/*
 * Drives the project channels through a fake bridge, with mocked dialog and shell functions and a
 * temporary home folder. `setUp` registers the handlers and returns an `invoke` that sends as the
 * one trusted page, along with the mocks and the discovery object. The tests cover choosing and
 * revealing folders, the sender check, and the answers with and without an import service.
 */
import {mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test, vi} from "vitest";
import type {RequestChannel} from "#shared/bridge/contract.ts";
import {createFakeBridge} from "../bridge/testing/fake-bridge.ts";
import {readTranscriptHints} from "../transcripts/transcript-hints.ts";
import {FakePage} from "../windows/testing/fake-windows.ts";
import {type ProjectDiscoveryOptions, registerProjectDiscovery} from "./project-discovery-channels.ts";

let home: string;
beforeEach(() => {
  // The temporary folder may itself lie behind a symlink. Resolving it first lets the tests
  // compare paths exactly with those that the handlers pass on.
  home = realpathSync(mkdtempSync(join(tmpdir(), "lumora-channels-")));
  mkdirSync(join(home, "notes"));
});
afterEach(() => rmSync(home, {recursive: true, force: true}));

function setUp(options: Partial<ProjectDiscoveryOptions> = {}) {
  const bridge = createFakeBridge();
  // By default the dialog picks the `notes` folder. A test can replace the answer for a single
  // call.
  const showOpenDialog = vi.fn(async () => ({canceled: false, filePaths: [join(home, "notes")]}));
  const showItemInFolder = vi.fn();
  const page = new FakePage();
  const discovery = registerProjectDiscovery({
    readTranscriptHints,
    handlers: bridge.handlers,
    // Trust depends on the identity of the page, so a second `FakePage` is refused although it
    // looks the same.
    trusted: event => Object.is(event.sender, page),
    dialog: {showOpenDialog},
    shell: {showItemInFolder},
    getWindow: () => null,
    homeDirectory: home,
    codexHome: join(home, ".codex"),
    ...options,
  });
  // Sends as the trusted page. A test of another sender has to call `bridge.invoke` itself.
  const invoke = (channel: RequestChannel, ...args: unknown[]) => bridge.invoke(page, channel, args);
  return {bridge, discovery, invoke, showOpenDialog, showItemInFolder};
}

test("chooses a folder in the native dialog and reveals it in the file manager", async () => {
  const {invoke, discovery, showOpenDialog, showItemInFolder} = setUp();
  expect(await invoke("kivo:projects:choose")).toMatchObject({name: "notes", sources: ["folder"]});
  expect(showOpenDialog).toHaveBeenCalledWith({
    title: "Choose a project folder",
    properties: ["openDirectory"],
  });
  // The chosen folder is now in the catalogue. Revealing takes a checkout id from there instead of
  // a path, which is why an unknown id is rejected below.
  const {projects} = await discovery.discover();
  await invoke("kivo:projects:reveal", projects[0]?.checkouts[0]?.id);
  expect(showItemInFolder).toHaveBeenCalledWith(join(home, "notes"));
  await expect(invoke("kivo:projects:reveal", "none")).rejects.toThrow(
    "Choose a project from the local project list.",
  );

  // Either sign of an empty choice is enough: the first answer is cancelled although it carries a
  // path, and the second is not cancelled but has none.
  for (const result of [
    {canceled: true, filePaths: [home]},
    {canceled: false, filePaths: []},
  ]) {
    showOpenDialog.mockResolvedValueOnce(result);
    expect(await invoke("kivo:projects:choose")).toBe(null);
  }
});

/**
 * The names lack their common prefix. The list is kept by hand, so a new channel is only covered
 * once it is added here.
 */
const CHANNELS = [
  "discover",
  "choose",
  "preview",
  "read",
  "preview-git",
  "export-git",
  "reveal",
  "export-full",
  "upload-resume",
  "upload-cancel",
  "upload-status",
  "upload-ack",
  "uploads-busy",
  "transcript-hints",
] as const;

test("rejects untrusted senders on every channel", async () => {
  const {bridge} = setUp();
  // The calls carry no arguments, and each must still fail with the sender's error, so the sender
  // check has to come before any complaint about arguments.
  for (const name of CHANNELS)
    await expect(bridge.invoke(new FakePage(), `kivo:projects:${name}`)).rejects.toThrow("Untrusted window");
});

test("reports copying as unsupported when there is no import service", async () => {
  // Gives the transcript hints one session to find, which shows that they work without an import
  // service.
  mkdirSync(join(home, ".codex"));
  writeFileSync(join(home, ".codex/session_index.jsonl"), '{"id":"a","thread_name":"Name"}');
  const {invoke, discovery} = setUp();
  const error = {
    code: "SERVER_UNSUPPORTED",
    message: "Lumora's server can't store complete projects yet. Try again after the next update.",
    retryable: false,
  };
  // These channels resolve with an error result instead of rejecting, so the caller has to look at
  // `ok`.
  for (const name of ["export-full", "upload-resume", "upload-cancel"] as const)
    expect(await invoke(`kivo:projects:${name}`, "id")).toEqual({ok: false, error});
  // The remaining upload channels give neutral answers: no jobs, nothing to acknowledge and not
  // busy.
  expect(await invoke("kivo:projects:upload-status")).toEqual([]);
  expect(await invoke("kivo:projects:upload-ack", "id")).toBe(undefined);
  expect(await invoke("kivo:projects:uploads-busy")).toBe(false);
  expect(await invoke("kivo:projects:transcript-hints")).toEqual({
    ledger: "absent",
    mirrors: [],
    codexTitles: {a: "Name"},
  });
  expect(discovery.fullImport).toBe(null);

  // Adds the folder without the dialog. It is empty and not a Git repository, so the plain preview
  // is complete with no files while the Git preview rejects.
  const {checkouts} = await discovery.chooseFolder(join(home, "notes"));
  expect(await invoke("kivo:projects:preview", checkouts[0]?.id)).toMatchObject({complete: true, files: []});
  await expect(invoke("kivo:projects:preview-git", checkouts[0]?.id)).rejects.toThrow(
    "This repository could not be reviewed safely. Refresh the review or choose another folder.",
  );
});

test("passes each request's arguments to the import service, which looks checkouts up in the catalogue", async () => {
  const {invoke} = setUp({
    fullImport: {
      serviceUrl: "https://service.example",
      getOwner: () => "token",
      directory: join(home, "uploads"),
      broadcast: () => {},
    },
  });
  // The id is unknown to the catalogue, so the export stops there. A code other than
  // SERVER_UNSUPPORTED shows that the request reached the import service.
  expect(await invoke("kivo:projects:export-full", "id")).toMatchObject({
    error: {code: "CHECKOUT_UNAVAILABLE", message: "Choose a project from the local project list."},
  });
  // The surplus 7 makes each request invalid, which shows that the whole argument list is passed
  // on and not just the id.
  for (const name of ["export-full", "upload-resume", "upload-cancel"] as const)
    expect(await invoke(`kivo:projects:${name}`, "id", 7)).toMatchObject({error: {code: "INVALID_REQUEST"}});
  expect(await invoke("kivo:projects:transcript-hints")).toMatchObject({ledger: "absent"});
});
