import {fieldOf, isNonArrayObject, textOf} from "#shared/service/fields.ts";
import {isCount} from "../format/values.ts";
import {highestVersion, isNewer, isVersion} from "../format/versions.ts";

export const MAX_REASON_LENGTH = 64;
const MAX_TIME_LENGTH = 32;
const MAX_FAILURES = 1000;

interface QuarantineEntry {
  readonly reason: string;
  readonly at: string;
}

/** The content of state.json. A version moves from `staged` to `current` to `previous`, and is then deleted. */
export interface InterfaceUpdateRecord {
  readonly format: 1;
  /** Null for the built-in interface. */
  readonly current: string | null;
  /** The fallback if `current` fails. */
  readonly previous: string | null;
  readonly staged: string | null;
  /** Equal to `current` until that version has proved healthy. */
  readonly awaitingHealth: string | null;
  /** The highest version that ever proved healthy. */
  readonly lastAccepted: string | null;
  readonly quarantined: Readonly<Record<string, QuarantineEntry>>;
  /** Load failures of accepted versions since this launch, and launches in which `awaitingHealth` seemed broken. */
  readonly failures: Readonly<Record<string, number>>;
}

export const emptyRecord = (): InterfaceUpdateRecord => ({
  format: 1,
  current: null,
  previous: null,
  staged: null,
  awaitingHealth: null,
  lastAccepted: null,
  quarantined: {},
  failures: {},
});

/** Reads a record leniently: invalid members are dropped and the pointers are made consistent. */
export function normalizeRecord(raw: unknown): InterfaceUpdateRecord {
  if (fieldOf(raw, "format") !== 1) return emptyRecord();
  const pointer = (name: string, ...taken: (string | null)[]) => {
    const version = fieldOf(raw, name);
    return isVersion(version) && !taken.includes(version) ? version : null;
  };
  const current = pointer("current");
  const previous = pointer("previous", current);
  return {
    format: 1,
    current,
    previous,
    staged: pointer("staged", current, previous),
    awaitingHealth: pointer("awaitingHealth") === current ? current : null,
    lastAccepted: pointer("lastAccepted"),
    quarantined: readByVersion(fieldOf(raw, "quarantined"), entry => {
      const reason = textOf(entry, "reason")?.slice(0, MAX_REASON_LENGTH);
      const at = textOf(entry, "at")?.slice(0, MAX_TIME_LENGTH);
      return reason === undefined || at === undefined ? undefined : {reason, at};
    }),
    failures: readByVersion(fieldOf(raw, "failures"), count =>
      isCount(count, Number.MAX_SAFE_INTEGER) ? Math.min(count, MAX_FAILURES) : undefined,
    ),
  };
}

function readByVersion<Value>(raw: unknown, read: (value: unknown) => Value | undefined) {
  const result: Record<string, Value> = {};
  for (const [version, entry] of Object.entries(isNonArrayObject(raw) ? raw : {})) {
    const value = read(entry);
    if (isVersion(version) && value !== undefined) result[version] = value;
  }
  return result;
}

/** The versions whose folders must exist. */
export const installedVersions = ({current, previous, staged}: InterfaceUpdateRecord): string[] =>
  [current, previous, staged].filter(version => version !== null);

/** A new version must exceed this. `current` counts, so a replay is refused even before the health check ends. */
export const rollbackFloor = (record: InterfaceUpdateRecord, appVersion: string): string =>
  highestVersion(appVersion, record.lastAccepted, record.current);

/** Makes the staged version current, pending its health check. */
export const promoteStaged = (record: InterfaceUpdateRecord): InterfaceUpdateRecord => ({
  ...record,
  current: record.staged,
  previous: record.current ?? record.previous,
  staged: null,
  awaitingHealth: record.staged,
});

/** Records a healthy version. Older quarantine entries go, because the rollback floor now covers them. */
export function accept(record: InterfaceUpdateRecord, version: string): InterfaceUpdateRecord {
  const lastAccepted = highestVersion(version, record.lastAccepted);
  const kept = Object.entries(record.quarantined).filter(([other]) => !isNewer(lastAccepted, other));
  const {[version]: _count, ...others} = record.failures;
  return {
    ...record,
    awaitingHealth: null,
    lastAccepted,
    quarantined: Object.fromEntries(kept),
    failures: record.awaitingHealth === version ? others : record.failures,
  };
}

/** Removes every pointer to a version. If it was current, the previous version takes over. */
export function detach(record: InterfaceUpdateRecord, version: string): InterfaceUpdateRecord {
  const {current, previous, staged} = record;
  if (version === current) {
    const fallback = previous && !Object.hasOwn(record.quarantined, previous) ? previous : null;
    return {...record, current: fallback, previous: null, awaitingHealth: null};
  }
  return {
    ...record,
    previous: previous === version ? null : previous,
    staged: staged === version ? null : staged,
  };
}

/** Detaches a version and refuses it from now on. */
export function quarantine(
  record: InterfaceUpdateRecord,
  version: string,
  reason: string,
  now: number,
): InterfaceUpdateRecord {
  const entry = {reason: reason.slice(0, MAX_REASON_LENGTH), at: new Date(now).toISOString()};
  const {[version]: _count, ...failures} = record.failures;
  return detach({...record, failures, quarantined: {...record.quarantined, [version]: entry}}, version);
}
