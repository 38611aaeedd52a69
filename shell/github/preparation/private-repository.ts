import {randomUUID} from "node:crypto";
import {join} from "node:path";
import {makePrivateFolder, removePrivateFolder} from "#shared/files/plain-files.ts";
import {sourceFingerprint} from "#shell/complete-export/complete-export.ts";
import type {RepositoryLayout} from "#shell/git/repository-layout.ts";
import type {GitCredentialBroker, GitTransport} from "../brokers/git-credential-broker.ts";
import {type BrokerIdentity, same} from "../brokers/identity.ts";
import {
  ensurePrivateDirectory,
  ensurePrivateJSON,
  isSameJSON,
  readOptionalJSON,
  writePrivateJSON,
} from "../brokers/private-records.ts";
import type {GithubClient} from "../client/github-client.ts";
import {relayUrl} from "../relay.ts";
import {isSameName, type RepositoryName} from "../repository-names.ts";
import type {CreationAttempt} from "./attempt.ts";
import {bootstrapCheckout, prepareFirstCommit} from "./bootstrap.ts";
import {loadCapture, recordedIdentity} from "./capture.ts";
import {
  type CreationFolder,
  type CreationIntent,
  type CreationReceipt,
  configurationSchema,
  creationFolderOf,
  intentSchema,
  receiptSchema,
} from "./creation-records.ts";
import {PreparationError} from "./errors.ts";
import {hasFilteredFiles} from "./filters.ts";
import {installConfig} from "./git-configuration.ts";
import {createGitRunner} from "./git-runner.ts";
import {assertProjectFolder, configFileOf, inspectOrigin, layoutOfRoot} from "./inspection.ts";
import {
  assertFileSizes,
  assertNoCredentialHistory,
  buildMirror,
  exportIdentity,
  exportProject,
  hasNoCommits,
  reexport,
} from "./project-state.ts";
import {publish} from "./publishing.ts";

/** Settings that could redirect the checkout's requests or intercept its credentials. */
const FOREIGN_KEYS = "^(credential\\.|url\\.|include.*\\.path|http\\..*(extraheader|proxy)|core\\.askpass)";

export interface CreationRequest {
  readonly controlRoot: string;
  readonly folder: string;
  readonly name: string;
  readonly client: Pick<GithubClient, "createPrivate">;
  readonly broker: Pick<GitCredentialBroker, "transport">;
  readonly getAccount: (signal: AbortSignal) => Promise<BrokerIdentity>;
  readonly signal: AbortSignal;
}

/**
 * Publishes a folder without an origin to a new private repository and makes it a checkout of that repository.
 *
 * Every step with an outside effect is journaled first, so an interrupted creation resumes without creating a second
 * repository or repeating a push. The project is only read, except for its Git configuration, a new `.git` file in a
 * plain folder, and the first commit of a repository without any. Any `await` can let a change in, hence the guards
 * between the steps.
 */
export async function createPrivateRepository(request: CreationRequest): Promise<RepositoryName> {
  const {controlRoot, folder, name, broker, getAccount, signal} = request;
  const account = await getAccount(signal);
  const {actorId, serverOrigin} = account;
  const hasOrigin = async () => (await inspectOrigin(controlRoot, folder, signal)).remote !== "none";

  async function assertSameAccount(): Promise<void> {
    signal.throwIfAborted();
    if (!same(await getAccount(signal), account)) throw new PreparationError("accountChanged");
  }
  async function assertAccount(): Promise<void> {
    await assertSameAccount();
    await assertProjectFolder(folder);
  }

  await assertAccount();
  if (await hasOrigin()) throw new PreparationError("hasOrigin");
  const scratch = await makePrivateFolder("prepare-", controlRoot);
  try {
    const context = {folder, scratch, signal, git: createGitRunner(scratch, signal)};
    const {fresh, layout} = await preflight(context);
    const creation = creationFolderOf(controlRoot, folder);
    await ensurePrivateDirectory(creation.path);
    const fingerprint = await recordedIdentity(creation, fresh);
    const intent = await loadIntent(creation, {version: 1, actorId, serverOrigin, folder, name, fingerprint});
    const attempt: CreationAttempt = {
      ...context,
      creation,
      capture: await loadCapture(creation, fresh, signal),
      assertAccount,
      async assertSource() {
        await assertAccount();
        if (await hasOrigin()) throw new PreparationError("originAppeared");
        if (exportIdentity(await reexport(context, "check")) !== exportIdentity(fresh))
          throw new PreparationError("sourceChanged");
      },
    };
    const mirror = join(scratch, "preserved.git");
    await buildMirror(context.git, mirror, attempt.capture);

    await attempt.assertSource();
    const receipt = await loadReceipt(attempt, intent, request.client);

    await attempt.assertSource();
    const transport = await broker.transport(receipt.id);
    await assertAccount();
    if (transport.url !== relayUrl(serverOrigin, receipt.id) || !transport.helperCommand.startsWith("!"))
      throw new PreparationError("invalidTransport");
    await publish(attempt, {mirror, carriedRefs: fresh.manifest.refs, receipt, transport});

    await attempt.assertSource();
    const firstCommit =
      layout && hasNoCommits(fresh.manifest) ? await prepareFirstCommit(attempt, layout, receipt) : undefined;
    const checkout = layout ?? (await bootstrapCheckout(attempt, receipt));
    await configure(attempt, {
      layout: checkout,
      receipt,
      transport,
      async publicationAccount() {
        // Not earlier: a creation that stops must leave the index as it was.
        await firstCommit?.stage();
        await assertSameAccount();
      },
    });
    await firstCommit?.commit();
    await creation.log({phase: "complete", repositoryId: receipt.id});
    return {owner: receipt.owner, name: receipt.name};
  } finally {
    await removePrivateFolder(scratch);
  }
}

/** Exports the project and refuses whatever can be refused before anything is created. */
async function preflight(context: Pick<CreationAttempt, "folder" | "scratch" | "signal" | "git">) {
  const {folder, scratch, signal, git} = context;
  const fresh = await exportProject(context, "export");
  const mirror = join(scratch, "mirror.git");
  await buildMirror(git, mirror, {head: fresh.manifest.head, parts: fresh.parts});
  await assertNoCredentialHistory(git, mirror);
  await assertFileSizes(git, mirror, fresh.manifest.working.commit);
  const layout = await layoutOfRoot(folder);
  const paths = fresh.manifest.files.map(({path}) => path);
  if (!layout && (await hasFilteredFiles({folder, gitDir: mirror, paths, signal})))
    throw new PreparationError("incompleteExport");
  if (layout && (await git.configMatching(configFileOf(layout), FOREIGN_KEYS)))
    throw new PreparationError("foreignCredentials");
  return {fresh, layout};
}

async function loadIntent(
  {intentFile}: CreationFolder,
  wanted: Omit<CreationIntent, "requestId">,
): Promise<CreationIntent> {
  const stored = await ensurePrivateJSON(intentFile, {...wanted, requestId: randomUUID()});
  const {data: intent} = intentSchema.safeParse(stored);
  if (!intent || !isSameJSON(intent, {...wanted, requestId: intent.requestId}))
    throw new PreparationError("otherIntent");
  return intent;
}

/** Returns the repository of an earlier attempt, or asks the service to create it. */
async function loadReceipt(
  {creation, assertAccount, signal}: CreationAttempt,
  {name, requestId}: CreationIntent,
  client: CreationRequest["client"],
): Promise<CreationReceipt> {
  const validate = (value: unknown) => {
    const {data: receipt} = receiptSchema.safeParse(value);
    if (!receipt || !isSameName(receipt.name, name)) throw new PreparationError("invalidReceipt");
    return receipt;
  };
  const stored = await readOptionalJSON(creation.receiptFile);
  if (stored !== undefined) return validate(stored);

  await creation.log({phase: "create-request", requestId});
  await assertAccount();
  const receipt = validate(await client.createPrivate(name, signal, requestId));
  // Before any other check: the repository exists now, whatever else has happened meanwhile.
  await writePrivateJSON(creation.receiptFile, receipt);
  return receipt;
}

interface ConfigureOptions {
  readonly layout: RepositoryLayout;
  readonly receipt: CreationReceipt;
  readonly transport: GitTransport;
  readonly publicationAccount: () => Promise<void>;
}

async function configure(
  attempt: CreationAttempt,
  {layout, receipt, transport, publicationAccount}: ConfigureOptions,
): Promise<void> {
  const {folder, scratch, signal, creation, capture} = attempt;
  // Not the capture's fingerprint: a plain folder has become a checkout since.
  const readState = () => sourceFingerprint(folder, {signal, homeDirectory: scratch});
  const state = await readState();
  await installConfig({
    layout,
    repository: receipt,
    transport,
    control: scratch,
    signal,
    async guard(final) {
      await attempt.assertAccount();
      if ((await readState()) !== state) throw new PreparationError("stateChangedBeforeInstall");
      if (final && (await reexport(attempt, "final")).manifest.working.tree !== capture.working.tree)
        throw new PreparationError("contentChangedBeforeInstall");
    },
    async record(value) {
      const stored = await ensurePrivateJSON(creation.configurationFile, value);
      if (!isSameJSON(configurationSchema.safeParse(stored).data, value))
        throw new PreparationError("configRecordChanged");
    },
    publicationAccount,
  });
}
