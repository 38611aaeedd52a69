const SAFE_SCHEME = /^(?:https?|ircs?|mailto|xmpp)$/i;

/** Returns the address of a link or image, or undefined when its scheme could run script or reach local data. */
export function safeUrl(url: string | undefined): string | undefined {
  const scheme = url?.match(/^([^:/?#]*):/)?.[1];
  return url && (scheme === undefined || SAFE_SCHEME.test(scheme)) ? url : undefined;
}
