/**
 * One launch of the import service, in a process that the fuzzer can kill. Like the renderer, it resumes an
 * unfinished job if there is one and otherwise copies the checkout.
 */
import type {FullImportProgress, FullImportResult} from "#shared/bridge/project-copies.ts";
import {createProjectUploadClient} from "#shell/project-upload/client/upload-client.ts";
import {createProjectImportService} from "#shell/project-upload/import-service.ts";

export type ShellMessage =
  {readonly progress: FullImportProgress} | {readonly result: FullImportResult; readonly resumed: boolean};

const [serviceUrl = "", directory = "", path = ""] = process.argv.slice(2);
const getOwner = () => process.env.ACCOUNT_TOKEN ?? null;

const imports = createProjectImportService({
  discovery: {getCheckout: async () => ({name: "tidepool", checkout: {path}})},
  getOwner,
  directory,
  serviceUrl,
  broadcast: (_channel, progress) => process.send?.({progress}),
  readTranscriptHints: async () => ({ledger: "absent", mirrors: [], codexTitles: {}}),
  progressIntervalMs: 0,
  client: createProjectUploadClient({
    serviceUrl,
    getToken: getOwner,
    retry: {baseMs: 5, maxMs: 200, retryAfterMaxMs: 200, pollMs: [20, 20], giveUpAfterMs: 3000},
  }),
});

process.on("SIGTERM", () => {
  imports.shutdown();
  process.exit();
});

const unfinished = (await imports.list()).find(job => job.stage !== "failed" && job.stage !== "complete");
const result = await (unfinished ? imports.resume([unfinished.importId]) : imports.exportFull(["checkout"]));
const message: ShellMessage = {result, resumed: unfinished !== undefined};
process.send?.(message, () => process.exit());
