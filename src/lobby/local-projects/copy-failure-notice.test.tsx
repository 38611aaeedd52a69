import {expect, test, vi} from "vitest";
import type {ShellBridge} from "#src/lib/bridge.ts";
import {
  discovery,
  FOLDER,
  TRANSCRIPT_CAPABILITY,
  testCheckout,
} from "#src/lib/lobby/local-import/testing/import-fixtures.ts";
import {
  type TranscriptSyncController,
  useTranscriptSync,
} from "#src/lib/lobby/transcript-copy/sync/use-transcript-sync.ts";
import {fakeArchive} from "#src/lib/lobby/transcript-copy/testing/fake-archive.ts";
import {serverUrl} from "#src/lib/service/addresses.ts";
import {fakeService} from "#src/testing/fake-service.ts";
import {ADA, ADA_ACCOUNT} from "#src/testing/records.ts";
import {renderSignedIn} from "#src/testing/render-signed-in.tsx";
import {CopyFailureNotice} from "./copy-failure-notice.tsx";

interface ProjectProps {
  readonly bridge: ShellBridge;
  readonly onRender: (sync: TranscriptSyncController) => void;
}

function Project({bridge, onRender}: ProjectProps) {
  const sync = useTranscriptSync({id: ADA.id, token: ADA_ACCOUNT.token}, bridge, serverUrl);
  onRender(sync);
  return <CopyFailureNotice roomId="room" sync={sync} />;
}

/** Renders the banner after a foreground copy that failed to read the only session. */
async function setUp() {
  const files = [{sessionId: "a", lines: [1]}];
  const {bridge: archive, errors} = fakeArchive(files);
  const checkout = testCheckout({tobbleProject: "room"});
  const bridge = {...archive, discoverProjects: async () => discovery(checkout)};
  fakeService({
    "GET /project-import/capabilities": {transcripts: TRANSCRIPT_CAPABILITY},
    "GET /rooms/room/imported-sources": {sources: []},
    "PUT /rooms/room/imported-sources/codex/a": {stream: "1", next: {byteOffset: 0, fragmentOffset: 0}},
  });
  const onRender = vi.fn<(sync: TranscriptSyncController) => void>();
  const screen = await renderSignedIn(<Project bridge={bridge} onRender={onRender} />);

  async function run({background}: {readonly background: boolean}) {
    await onRender.mock.lastCall?.[0].start({roomId: "room", checkoutPath: FOLDER}, background);
    await screen.rerender(<Project bridge={bridge} onRender={onRender} />);
  }

  errors.read.push("UNSAFE_SOURCE");
  await run({background: false});
  const warning = screen.getByText("1 conversation could not be copied (not safe to read).");
  await expect.element(warning).toBeVisible();
  return {screen, warning, files, errors, run};
}

test("a failure stays until a background run of its folder succeeds", async () => {
  const {warning, files, errors, run} = await setUp();
  errors.read.push("UNSAFE_SOURCE");
  await run({background: true});
  await expect.element(warning).toBeVisible();

  files.length = 0;
  await run({background: true});
  await expect.element(warning).not.toBeInTheDocument();
});

test("a failure stays when its retry cannot reach the service", async () => {
  const {warning, run} = await setUp();
  fakeService({"GET /project-import/capabilities": 503});
  await run({background: false});
  await expect.element(warning).toBeVisible();
});

test("a failed copy can be retried and dismissed", async () => {
  const {screen, errors} = await setUp();
  errors.list.push("UNREADABLE_SOURCE");
  await screen.getByRole("button", {name: "Try again"}).click();
  const warning = screen.getByText("Some conversations could not be copied (unreadable).");
  await expect.element(warning).toBeVisible();
  await screen.getByRole("button", {name: "Dismiss warning"}).click();
  await expect.element(warning).not.toBeInTheDocument();
});
