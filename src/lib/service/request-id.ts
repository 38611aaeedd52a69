import {createStore, type ReadableStore, type Store} from "../state/store.ts";
import {errorStatus} from "./api.ts";

export interface IdempotentRequestOptions {
  /**
   * Whether an HTTP status is a definite refusal, after which the next attempt is a new request. Defaults to every
   * status below 500. A failure without a status (network, timeout) always keeps the request.
   */
  readonly dropsOn?: (status: number) => boolean;
}

export interface IdempotentRequest<Request> {
  /**
   * The request whose outcome is unknown: in flight, or failed without a refusal. Set it to null to start over, or
   * to a request restored from elsewhere to resume it.
   */
  readonly pending: Store<Request | null>;
  /** The pending request has failed at least once. Stays true while it is being retried. */
  readonly needsRetry: ReadableStore<boolean>;
  /** Posts the pending request again, unchanged, or else a new one built with a fresh id. Rethrows failures. */
  readonly send: <Result>(
    build: (requestId: string) => Request,
    post: (request: Request) => Promise<Result>,
  ) => Promise<Result>;
}

/** Keeps a request and its id across retries, so that the service applies it once even if a response is lost. */
export function createIdempotentRequest<Request>({
  dropsOn = status => status < 500,
}: IdempotentRequestOptions = {}): IdempotentRequest<Request> {
  const pending = createStore<Request | null>(null);
  const needsRetry = createStore(false);
  pending.subscribe(() => needsRetry.set(false));
  return {
    pending,
    needsRetry,
    async send(build, post) {
      const request = pending.get() ?? build(crypto.randomUUID());
      const drop = () => pending.update(current => (current === request ? null : current));
      pending.set(request);
      try {
        const result = await post(request);
        drop();
        return result;
      } catch (error) {
        const status = errorStatus(error);
        if (status !== undefined && dropsOn(status)) drop();
        if (pending.get() === request) needsRetry.set(true);
        throw error;
      }
    },
  };
}
