import {encryptFile} from "./encrypt-file.ts";
import {LocalFileError} from "./read-local-file.ts";
import type {LocalFileReply, LocalFileRequest, SessionRoutes} from "./service-client.ts";

export interface GrantOptions {
  readonly routes: SessionRoutes;
  readonly readFile: (path: unknown) => Promise<Buffer>;
  readonly pollMs: number;
  /** False once the account has changed. */
  readonly isCurrent: () => boolean;
  /** Runs before the first poll. If it throws, enabling fails. */
  readonly onAllowed?: () => void;
}

export type LocalFileGrantEntry = ReturnType<typeof startGrant>;

/** Requests a grant for one session and serves its file requests until it is stopped or anything fails. */
export function startGrant({routes, readFile, pollMs, isCurrent, onAllowed}: GrantOptions) {
  const stopped = new AbortController();
  const {signal} = stopped;
  let unrevokedId: string | undefined;
  let transferred = 0;
  let pollTimer: NodeJS.Timeout | undefined;

  const isLive = () => !signal.aborted && isCurrent();

  function stop(): void {
    stopped.abort();
    clearTimeout(pollTimer);
    if (unrevokedId)
      routes.revoke(unrevokedId).catch(() => {
        // The service also expires a grant that is no longer polled.
      });
    unrevokedId = undefined;
  }

  async function prepareReply({path, publicKey, requestId}: LocalFileRequest): Promise<LocalFileReply> {
    let bytes: Buffer | undefined;
    try {
      bytes = await readFile(path);
      return {envelope: encryptFile(bytes, publicKey, requestId)};
    } catch (error) {
      return {error: error instanceof LocalFileError ? error.kind : "not-readable"};
    } finally {
      bytes?.fill(0);
    }
  }

  async function serveRequests(grantId: string): Promise<void> {
    const {requests} = await routes.poll(grantId, signal);
    for (const request of requests) {
      if (!isLive()) return;
      const reply = await prepareReply(request);
      // Access may have been turned off during the read.
      if (!isLive()) return;
      await routes.reply(grantId, request.requestId, reply, signal);
      if ("envelope" in reply) transferred += 1;
    }
  }

  async function poll(grantId: string): Promise<void> {
    if (isLive()) await serveRequests(grantId).catch(stop);
    if (isLive()) pollTimer = setTimeout(poll, pollMs, grantId);
    else stop();
  }

  async function enable(): Promise<void> {
    try {
      const {grantId} = await routes.allow(signal);
      unrevokedId = grantId;
      if (!isLive()) return stop();
      onAllowed?.();
      void poll(grantId);
    } catch (cause) {
      const wasSuperseded = !isLive();
      stop();
      if (!wasSuperseded)
        throw new Error("Could not enable local files. Check your connection and session ownership.", {
          cause,
        });
    }
  }

  return {ready: enable(), isLive, stop, transferred: () => transferred};
}
