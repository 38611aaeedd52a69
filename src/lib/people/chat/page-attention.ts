/*
 * Derives page attention from the browser on each read and caches nothing; the subscription only
 * signals that visibility or focus may have changed.
 */
import type {ReadableStore} from "#src/lib/state/store.ts";
import {isPageVisible} from "#src/lib/state/wake-sources.ts";

const isPageAttended = (): boolean => isPageVisible() && document.hasFocus();

/** Whether the page is visible and its window has the focus. */
export const pageAttended: ReadableStore<boolean> = {
  get: isPageAttended,
  subscribe(listener) {
    // One abort removes all three listeners together.
    const subscription = new AbortController();
    const {signal} = subscription;
    window.addEventListener("focus", listener, {signal});
    window.addEventListener("blur", listener, {signal});
    document.addEventListener("visibilitychange", listener, {signal});
    return () => subscription.abort();
  },
};
