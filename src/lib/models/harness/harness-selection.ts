/*
 * Remembers harness choices per account and works out which harness the open session uses. One
 * store holds a single choice for the account, the other a map of choices for imported sessions.
 * The hook reads both, lets resolveHarness decide between them, and returns a setter that writes
 * to the store matching the open session. Stored values are filtered on reading, so an unknown
 * harness id counts as no choice.
 */
import {useCallback, useMemo} from "react";
import {isNonArrayObject} from "#shared/service/fields.ts";
import type {ModelInfo, Room, Thread} from "#shared/service/records.ts";
import {shallowEqual, useStore} from "#src/lib/state/use-store.ts";
import {createAccountDeviceStore} from "#src/lib/storage/account-device-store.ts";
import {accountKey} from "#src/lib/storage/preferences.ts";
import {type HarnessCatalog, type HarnessId, isHarnessId} from "./harness-catalog.ts";
import {defaultHarness, type HarnessSelection, resolveHarness} from "./harness-rules.ts";

const HARNESS_PREFERENCE_EVENT = "lumora:harness-preference";
const THREAD_HARNESS_LIMIT = 200;

const accountHarnessKey = (accountId: string) => accountKey(accountId, "harness");
const threadHarnessKey = (accountId: string) => accountKey(accountId, "thread-harness");
/**
 * The room id is part of the key, so equal thread ids in two rooms keep separate choices.
 */
const importedThreadKey = (roomId: string, threadId: string) => `${roomId}:${threadId}`;

const accountHarness = createAccountDeviceStore<HarnessId | null>({
  name: accountHarnessKey,
  event: HARNESS_PREFERENCE_EVENT,
  initial: null,
  // Null means that no choice was made, which leaves the decision to defaultHarness.
  normalize: stored => (isHarnessId(stored) ? stored : null),
  isSame: Object.is,
});

/** The choices for imported sessions, oldest first. */
const threadHarnesses = createAccountDeviceStore<Readonly<Record<string, HarnessId>>>({
  name: threadHarnessKey,
  event: HARNESS_PREFERENCE_EVENT,
  initial: {},
  // Entries are filtered one by one, so an unknown id does not cost the user the other choices.
  normalize: stored =>
    Object.fromEntries(
      Object.entries(isNonArrayObject(stored) ? stored : {}).flatMap(([key, id]) =>
        isHarnessId(id) ? [[key, id]] : [],
      ),
    ),
  isSame: shallowEqual,
});

function saveThreadHarness(accountId: string, threadKey: string, id: HarnessId): void {
  // The old entry is removed first so that a repeated choice moves to the end: a, b, c becomes b,
  // c, a after saving a. With 200 others the new entry makes 201, and the slice drops the oldest.
  // Insertion order survives the object because the keys contain a colon and so are never
  // integer-like.
  const others = Object.entries(threadHarnesses.latest(accountId)).filter(([key]) => key !== threadKey);
  const newest = [...others, [threadKey, id] as const].slice(-THREAD_HARNESS_LIMIT);
  threadHarnesses.save(accountId, Object.fromEntries(newest));
}

export interface HarnessContext {
  readonly roomId: string;
  readonly agentMode: Room["agentMode"];
  /** The open session. */
  readonly thread: Pick<Thread, "id" | "source"> | undefined;
  readonly catalog: HarnessCatalog;
  readonly models: readonly ModelInfo[];
  readonly model: ModelInfo | undefined;
}

/** The harness in force for the open session. An imported session remembers a choice of its own. */
export function useHarnessSelection(
  accountId: string,
  {roomId, agentMode, thread, catalog, models, model}: HarnessContext,
): [HarnessId, (id: HarnessId) => void, Omit<HarnessSelection, "harness">] {
  const source = thread?.source;
  // Undefined unless the session was imported. Reading and saving both depend on it, so other
  // sessions use the account's choice in both directions.
  const threadKey = thread && source && importedThreadKey(roomId, thread.id);
  // The default is computed on each render and not saved, so it can change with the model, the
  // catalog or the room's mode until the user chooses.
  const account = useStore(accountHarness.forAccount(accountId)) ?? defaultHarness(catalog, model, agentMode);
  const threadChoice = useStore(threadHarnesses.forAccount(accountId), choices =>
    threadKey ? choices[threadKey] : undefined,
  );
  const selection = useMemo(
    () => resolveHarness({account, threadChoice, source, catalog, model, models}),
    [account, threadChoice, source, catalog, model, models],
  );
  const setHarness = useCallback(
    (id: HarnessId) => {
      if (threadKey) saveThreadHarness(accountId, threadKey, id);
      else accountHarness.save(accountId, id);
    },
    [accountId, threadKey],
  );
  return [selection.harness, setHarness, selection];
}
