import {utf8Length} from "#shared/bytes/strict-text.ts";
import {createIdempotentRequest, type IdempotentRequest} from "#src/lib/service/request-id.ts";
import {createStore} from "#src/lib/state/store.ts";

const SESSION_MESSAGE_MAX_BYTES = 8192;

export interface SessionPair {
  readonly sourceThreadId: string;
  readonly targetThreadId: string;
}

interface SessionMessageCreate extends SessionPair {
  readonly content: string;
  readonly clientId: string;
}

export const pairKey = ({sourceThreadId, targetThreadId}: SessionPair): string =>
  JSON.stringify([sourceThreadId, targetThreadId]);

export const isContextTooLong = (draft: string): boolean =>
  utf8Length(draft.trim()) > SESSION_MESSAGE_MAX_BYTES;

/** The drafts of context messages, one per pair of sessions, and their sending. */
export function createContextMessages(post: (message: SessionMessageCreate) => Promise<void>) {
  const drafts = createStore<Readonly<Record<string, string>>>({});
  const requests = new Map<string, IdempotentRequest<SessionMessageCreate>>();

  return {
    drafts,

    /** Sends the pair's draft. Retrying the same text reuses its client id. Rethrows failures. */
    async send(pair: SessionPair): Promise<void> {
      const key = pairKey(pair);
      const readDraft = () => drafts.get()[key]?.trim() ?? "";
      const content = readDraft();
      const request = requests.get(key) ?? createIdempotentRequest({dropsOn: () => false});
      requests.set(key, request);
      if (request.pending.get()?.content !== content) request.pending.set(null);
      await request.send(clientId => ({...pair, content, clientId}), post);
      if (readDraft() === content) drafts.patch({[key]: ""});
    },
  };
}
