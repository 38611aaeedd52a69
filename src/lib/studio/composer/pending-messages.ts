import * as z from "zod/mini";
import {nonEmptyString} from "#shared/service/lenient.ts";
import {type EffortOptions, normalizeEffortOptions} from "#src/lib/models/effort/effort-levels.ts";
import {HARNESS_IDS, type HarnessId} from "#src/lib/models/harness/harness-catalog.ts";
import {createStore, type ReadableStore} from "#src/lib/state/store.ts";
import {keysWithPrefix, rootStorage, sessionArea} from "#src/lib/storage/web-storage.ts";

const PENDING_MESSAGE_KEY_PREFIX = "lumora:pending-message:";

const CACHE_LIMIT = 64;

/** What the composer's settings contribute to a submission. */
export interface SubmissionFields {
  readonly modelId: string;
  /** False for a message to the session's people, or one that its owner must approve. */
  readonly askAgent: boolean;
  /** Ids of uploaded attachments. */
  readonly attachments?: readonly string[];
  readonly harnessId?: HarnessId;
  readonly options?: EffortOptions;
  /** The live run that the message steers. */
  readonly steerRunId?: string;
}

export interface MessageSubmission extends SubmissionFields {
  /** The idempotency key: every retry of the same draft reuses it. */
  readonly clientId: string;
  readonly threadId: string;
  readonly content: string;
}

/** A message that the service has neither accepted nor rejected yet. */
export interface PendingMessage {
  /** The composer's text as typed, untrimmed. */
  readonly draft: string;
  readonly submission: MessageSubmission;
}

export interface PendingScope {
  readonly accountId: string;
  readonly projectId: string;
  readonly threadId: string;
}

const storedMessageSchema = z.object({
  draft: z.string(),
  submission: z.object({
    clientId: nonEmptyString,
    threadId: z.string(),
    content: z.string(),
    modelId: z.string(),
    askAgent: z.boolean(),
    attachments: z.optional(z.array(z.string())),
    harnessId: z.optional(z.enum(HARNESS_IDS)),
    // Validated by `freezePendingSubmission`.
    options: z.optional(z.custom<EffortOptions>()),
    steerRunId: z.optional(z.string()),
  }),
});

/** Returns a deeply frozen copy. Throws an `EffortOptionsError` if the options are malformed. */
function freezePendingSubmission(submission: MessageSubmission): MessageSubmission {
  const {attachments, options} = submission;
  return Object.freeze({
    ...submission,
    ...(attachments && {attachments: Object.freeze([...attachments])}),
    ...(options !== undefined && {options: normalizeEffortOptions(options)}),
  });
}

/** The draft that is left once a message has been sent: anything but the sent text stays. */
export const remainingDraft = (sent: Pick<PendingMessage, "draft">, text: string): string =>
  text === sent.draft ? "" : text;

const freezeMessage = (draft: string, submission: MessageSubmission): PendingMessage =>
  Object.freeze({draft, submission: freezePendingSubmission(submission)});

function parseMessage(text: string): PendingMessage | undefined {
  try {
    const {draft, submission} = z.parse(storedMessageSchema, JSON.parse(text));
    return submission.content === draft.trim() ? freezeMessage(draft, submission) : undefined;
  } catch {
    return undefined;
  }
}

const keyOf = ({accountId, projectId, threadId}: PendingScope) =>
  PENDING_MESSAGE_KEY_PREFIX + JSON.stringify([accountId, projectId, threadId]);

const pendingKeys = (storage: Storage) => keysWithPrefix(storage, PENDING_MESSAGE_KEY_PREFIX);

/** The client ids of every stored pending message, of any account. */
export function pendingClientIds(storage: Storage): Set<string> {
  const messages = pendingKeys(storage).flatMap(key => parseMessage(storage.getItem(key) ?? "") ?? []);
  return new Set(messages.map(({submission}) => submission.clientId));
}

/** The client ids of all pending messages, or none if the storage is unavailable. */
export function unsentClientIds(): ReadonlySet<string> {
  try {
    const storage = rootStorage();
    if (storage) return pendingClientIds(storage);
  } catch {
    // Callers can do without.
  }
  return new Set();
}

/** Older versions kept pending messages in session storage. */
function migrate(from: Storage, to: Storage): void {
  for (const key of pendingKeys(from))
    try {
      const value = from.getItem(key);
      if (value !== null && to.getItem(key) === null) to.setItem(key, value);
      from.removeItem(key);
    } catch {
      // The entry stays where it is, and the next start tries again.
    }
}

/** Persists at most one pending message per session, shared by the account's windows. Falls back to memory. */
export function createPendingMessageStore(localStore?: Storage, sessionStore?: Storage) {
  /** Writes that storage refused. Undefined is a removal that must shadow the stored value. */
  const memory = new Map<string, PendingMessage | undefined>();
  const parsed = new Map<string, PendingMessage>();
  const revision = createStore(0);
  const notify = () => revision.update(count => count + 1);

  if (localStore && sessionStore) migrate(sessionStore, localStore);

  const cache = (text: string, message: PendingMessage) => {
    if (parsed.size > CACHE_LIMIT) parsed.clear();
    parsed.set(text, message);
  };

  const storedText = (key: string) => {
    try {
      return localStore?.getItem(key);
    } catch {
      return undefined;
    }
  };

  const read = (scope: PendingScope): PendingMessage | undefined => {
    const key = keyOf(scope);
    if (memory.has(key)) return memory.get(key);
    const text = storedText(key);
    if (!text) return undefined;
    const message = parsed.get(text) ?? parseMessage(text);
    if (message && !parsed.has(text)) cache(text, message);
    return message?.submission.threadId === scope.threadId ? message : undefined;
  };

  const persist = (key: string, message: PendingMessage | undefined): boolean => {
    if (!localStore) return false;
    try {
      if (message) {
        const text = JSON.stringify(message);
        localStore.setItem(key, text);
        cache(text, message);
      } else localStore.removeItem(key);
      return true;
    } catch {
      return false;
    }
  };

  const write = (scope: PendingScope, message: PendingMessage | undefined) => {
    const key = keyOf(scope);
    if (persist(key, message)) memory.delete(key);
    else memory.set(key, message);
    notify();
  };

  const matching = (scope: PendingScope, draft: string): PendingMessage | undefined => {
    const message = read(scope);
    return message?.draft === draft ? message : undefined;
  };

  return {
    /** The session's pending message, if it was prepared from exactly this draft. */
    matching,

    /** Removes and returns the pending message. With a client id, a newer message is left alone. */
    discard(scope: PendingScope, clientId?: string): PendingMessage | undefined {
      const message = read(scope);
      if (!message || (clientId !== undefined && message.submission.clientId !== clientId)) return undefined;
      write(scope, undefined);
      return message;
    },

    /** Call with the key of a `storage` event; null means that the storage was cleared. */
    invalidate(key: string | null): void {
      if (key === null) {
        memory.clear();
        parsed.clear();
      } else if (key.startsWith(PENDING_MESSAGE_KEY_PREFIX)) memory.delete(key);
      else return;
      notify();
    },

    /** Turns a steer that arrived too late into an ordinary message with the same client id. */
    queueRejectedSteering(scope: PendingScope, clientId: string): PendingMessage | undefined {
      const message = read(scope);
      if (message?.submission.clientId !== clientId) return undefined;
      const {steerRunId, ...submission} = message.submission;
      if (!steerRunId) return undefined;
      const queued = freezeMessage(message.draft, submission);
      write(scope, queued);
      return queued;
    },

    /** Stores a new pending message, unless this draft already has one: a retry keeps its id and fields. */
    prepare(
      scope: PendingScope,
      draft: string,
      fields: SubmissionFields,
      makeId: () => string = () => crypto.randomUUID(),
    ): PendingMessage {
      const retried = matching(scope, draft);
      if (retried) return retried;
      const submission = {...fields, clientId: makeId(), threadId: scope.threadId, content: draft.trim()};
      const message = freezeMessage(draft, submission);
      write(scope, message);
      return message;
    },

    /** Changes whenever any pending message may have. */
    revision: revision satisfies ReadableStore<number>,
  };
}

export const pendingMessageStore = createPendingMessageStore(rootStorage(), sessionArea());
