import type {PinnedUpdateKey} from "../format/envelope.ts";
import {isNewer} from "../format/versions.ts";
import {detach, installedVersions, quarantine, rollbackFloor} from "./record.ts";
import type {InterfaceStore} from "./store.ts";
import {type VerificationFailure, verifyInstalled} from "./version-folder.ts";

const REPEATED_FAILURES = 2;

export interface BootOptions {
  readonly appVersion: string;
  readonly keys: readonly PinnedUpdateKey[];
  readonly now: () => number;
}

/** Re-verifies the installed versions before any window loads, and removes those that must not run. */
export async function bootVerify(store: InterfaceStore, {appVersion, keys, now}: BootOptions): Promise<void> {
  let record = store.record();
  store.verified.clear();

  async function verify(version: string): Promise<VerificationFailure | undefined> {
    const {quarantined} = record;
    const result = await verifyInstalled(store.folderOf(version), version, {keys, appVersion, quarantined});
    if (typeof result === "string") return result;
    store.verified.set(version, result);
    return undefined;
  }

  function rejectInstalled(version: string, failure: VerificationFailure): void {
    const reason = failure === "incompatible" ? failure : "verification";
    record = failure === "dropped" ? detach(record, version) : quarantine(record, version, reason, now());
  }

  for (const [version, count] of Object.entries(record.failures))
    if (count >= REPEATED_FAILURES) record = quarantine(record, version, "repeated-failures", now());
  // A new version keeps its count until it proves healthy.
  const {awaitingHealth, failures} = record;
  const kept = Object.entries(failures).filter(([version]) => version === awaitingHealth);
  record = {...record, failures: Object.fromEntries(kept)};

  // A newer application has a newer built-in interface.
  for (const version of installedVersions(record))
    if (!isNewer(version, appVersion)) record = detach(record, version);

  // Rejecting `current` promotes `previous`, which is verified in turn.
  for (const version of [record.current, record.previous].filter(version => version !== null)) {
    const failure = await verify(version);
    if (failure) rejectInstalled(version, failure);
  }

  const {staged} = record;
  if (staged) {
    const failure = await verify(staged);
    // A missing folder is a lost download, not tampering, so that version may be downloaded again.
    if (failure === "verification") record = quarantine(record, staged, failure, now());
    else if (failure || !isNewer(staged, rollbackFloor(record, appVersion))) record = detach(record, staged);
  }

  await store.save(record);
}
