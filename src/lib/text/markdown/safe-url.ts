const SAFE_SCHEME = /^(?:https?|ircs?|mailto|xmpp)$/i;

/** Returns the address of a link or image, or undefined when its scheme could run script or reach local data. */
export function safeUrl(url: string | undefined): string | undefined {
  const scheme = url?.match(/^([^:/?#]*):/)?.[1];
  return url && (scheme === undefined || SAFE_SCHEME.test(scheme)) ? url : undefined;
}

/**
 * The attributes of a link in a member's text, which must never replace the application. Mail addresses and
 * fragments leave the page in place; everything else opens in a new window, relative addresses included.
 */
export function linkAttributes(url: string | undefined) {
  const href = safeUrl(url);
  if (!href || /^(?:mailto:|#)/i.test(href)) return {href};
  return {href, target: "_blank", rel: "noopener noreferrer"};
}
