import type {RepositoryLayout} from "#shell/git/repository-layout.ts";
import type {GitTransport} from "../brokers/git-credential-broker.ts";
import {currentHelperCommand} from "../brokers/git-credential-launcher.ts";
import {type BrokerIdentity, same} from "../brokers/identity.ts";
import {isSameJSON, privateDirectory, readPrivateJSON} from "../brokers/private-records.ts";
import type {RepositoryName} from "../repository-names.ts";
import {lockConfig, snapshotConfig} from "./config-lock.ts";
import {
  type ConfigurationRecord,
  configurationSchema,
  creationFolderOf,
  intentSchema,
} from "./creation-records.ts";
import {PreparationError} from "./errors.ts";
import {createGitRunner} from "./git-runner.ts";
import {assertProjectFolder, configFileOf, layoutOfRoot} from "./inspection.ts";
import {readInstalled, relaySettings, type Settings} from "./relay-settings.ts";
import {originAddress} from "./remote-address.ts";

const RESERVED_KEYS = "^(remote\\.origin\\.|credential\\.|url\\.)";

export interface InstallOptions {
  readonly layout: RepositoryLayout;
  readonly repository: RepositoryName;
  readonly transport: Pick<GitTransport, "url" | "helperCommand">;
  /** A private scratch folder. */
  readonly control: string;
  readonly signal: AbortSignal;
  /** Throws if the account has changed or the folder has moved. */
  readonly guard: () => Promise<void>;
  /** Stores what is about to be installed. */
  readonly record: (value: ConfigurationRecord) => Promise<void>;
  /** The last account check. Nothing is awaited between it and the rename. */
  readonly publicationAccount: () => Promise<void>;
}

/** Points a checkout at its new repository. Any failure leaves the configuration exactly as it was. */
export async function installConfig(options: InstallOptions): Promise<void> {
  const {layout, repository, transport, control, signal, record, publicationAccount} = options;
  const git = createGitRunner(control, signal);
  const guard = async () => {
    await options.guard();
    signal.throwIfAborted();
  };
  const installed: ConfigurationRecord = {
    version: 1,
    configFile: configFileOf(layout),
    origin: originAddress(repository),
    url: transport.url,
    helperCommand: transport.helperCommand,
  };
  const settings: Settings = [
    ["remote.origin.url", installed.origin],
    ["remote.origin.fetch", "+refs/heads/*:refs/remotes/origin/*"],
    ...relaySettings(installed),
  ];

  const snapshot = await snapshotConfig(installed.configFile);
  if (await git.configMatching(snapshot.file, RESERVED_KEYS)) throw new PreparationError("foreignOrigin");
  await using lock = await lockConfig(snapshot, {
    control,
    prefix: "config",
    changed: "configChangedInInstall",
  });
  for (const [key, ...values] of settings)
    for (const value of values) {
      await guard();
      await git.local("config", "--file", lock.stagingFile, "--add", key, value);
    }
  await guard();
  await lock.assertUnchanged();
  await record(installed);
  await guard();
  await lock.flush();
  await guard();
  await lock.assertUnchanged();
  await publicationAccount();
  signal.throwIfAborted();
  lock.commit();
}

/** Replaces helper commands that name the application's old location, in every checkout that was published. */
export async function repairHelperCommands(controlRoot: string, signal: AbortSignal): Promise<void> {
  for (const installed of await readInstalled(controlRoot))
    await repairHelperCommand(controlRoot, installed, signal).catch(() => {
      // A missing checkout, or one whose configuration someone else is writing, can wait for the next launch.
    });
}

async function repairHelperCommand(
  controlRoot: string,
  installed: ConfigurationRecord,
  signal: AbortSignal,
): Promise<void> {
  const {url, helperCommand} = installed;
  const key = `credential.${url}.helper`;
  const git = createGitRunner(controlRoot, signal);
  const snapshot = await snapshotConfig(installed.configFile);
  const [cleared, stored = "", ...others] = await git.configValues(snapshot.file, key);
  const isOutdated = stored !== helperCommand && currentHelperCommand(stored) === helperCommand;
  if (cleared !== "" || !isOutdated || others.length > 0) return;

  await using lock = await lockConfig(snapshot, {
    control: controlRoot,
    prefix: "repair",
    changed: "configChangedInInstall",
  });
  await git.local(
    "config",
    "--file",
    lock.stagingFile,
    "--fixed-value",
    "--replace-all",
    key,
    helperCommand,
    stored,
  );
  await lock.assertUnchanged();
  await lock.flush();
  signal.throwIfAborted();
  lock.commit();
}

/** Removes the relay settings that `installConfig` added, if they are still as installed. The origin stays. */
export async function disconnectRelay({
  controlRoot,
  folder,
  getAccount,
  signal,
}: {
  readonly controlRoot: string;
  readonly folder: string;
  readonly getAccount: (signal: AbortSignal) => Promise<BrokerIdentity>;
  readonly signal: AbortSignal;
}): Promise<void> {
  signal.throwIfAborted();
  await assertProjectFolder(folder);
  await privateDirectory(controlRoot);
  const account = await getAccount(signal);
  const creation = creationFolderOf(controlRoot, folder);
  const {data: intent} = intentSchema.safeParse(await readPrivateJSON(creation.intentFile));
  const installed = configurationSchema.parse(await readPrivateJSON(creation.configurationFile));
  if (
    intent?.actorId !== account.actorId ||
    intent.serverOrigin !== account.serverOrigin ||
    intent.folder !== folder
  )
    throw new PreparationError("otherSetup");
  const layout = await layoutOfRoot(folder);
  if (!layout || configFileOf(layout) !== installed.configFile) throw new PreparationError("custodyChanged");

  // Read before the values are checked, so that a value added in between is noticed as a change.
  const snapshot = await snapshotConfig(installed.configFile);
  const git = createGitRunner(controlRoot, signal);
  const settings = relaySettings(installed);
  for (const [key, ...values] of settings)
    if (!isSameJSON(await git.configValues(snapshot.file, key), values))
      throw new PreparationError("relayKeysChanged");

  await using lock = await lockConfig(snapshot, {
    control: controlRoot,
    prefix: "disconnect",
    changed: "configChangedInDisconnect",
  });
  for (const [key] of settings) await git.local("config", "--file", lock.stagingFile, "--unset-all", key);
  signal.throwIfAborted();
  if (!same(await getAccount(signal), account)) throw new PreparationError("accountChangedInDisconnect");
  await lock.assertUnchanged();
  await lock.flush();
  signal.throwIfAborted();
  lock.commit();
}
