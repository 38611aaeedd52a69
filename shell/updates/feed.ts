/** What both updaters share: the feed's URL and when it is checked. */

const FIRST_CHECK_MS = 10_000;
const CHECK_INTERVAL_MS = 15 * 60_000;
const MAX_URL_LENGTH = 2048;

/** Validates the feed's base URL and returns it with a trailing slash. */
export function allowedUpdateFeedUrl(text: string): string {
  if (text === "" || text.length > MAX_URL_LENGTH || /[\s\\]/.test(text))
    throw new Error("Invalid update feed URL");
  const url = new URL(text);
  // Tested on the text, because the parser resolves ".." segments and hides an empty query.
  const isAmbiguous = /[?#]|%(?:2e|2f|5c)|\/\.\.(?:\/|$)/i.test(text);
  if (url.protocol !== "https:" || url.username || url.password || isAmbiguous)
    throw new Error("Updates require an HTTPS feed without credentials, query or fragment");
  return `${url.href.replace(/\/$/, "")}/`;
}

/** Why an updater is disabled, as a sentence for the user. */
export interface Disabled {
  readonly disabled: string;
}

export function resolveFeed(feedUrl: string | undefined): {readonly feed: string} | Disabled {
  if (!feedUrl) return {disabled: "This build has no update feed configured."};
  try {
    return {feed: allowedUpdateFeedUrl(feedUrl)};
  } catch {
    return {disabled: "This build has an invalid update feed. Install a correctly configured release."};
  }
}

/** Starts the timed checks, which never keep the process alive. Returns a function that cancels them. */
export function scheduleChecks(check: () => unknown): () => void {
  const first = setTimeout(check, FIRST_CHECK_MS).unref();
  const periodic = setInterval(check, CHECK_INTERVAL_MS).unref();
  return () => {
    clearTimeout(first);
    clearInterval(periodic);
  };
}
