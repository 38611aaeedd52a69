import type {PollOptions} from "../state/poller.ts";
import {isPageVisible, onFocus, onOnline, onVisible} from "../state/wake-sources.ts";

export const MODELS_TIMEOUT_MS = 10_000;

/** How the harness catalog and the effort options are kept fresh. */
export const CATALOG_POLLING = {
  interval: 30_000,
  timeoutMs: MODELS_TIMEOUT_MS,
  wakeOn: [onFocus, onOnline, onVisible],
  when: isPageVisible,
} satisfies PollOptions<unknown>;
