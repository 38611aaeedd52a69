/**
 * Custom schemes cannot be registered with Chromium, so pages are served from an ordinary secure origin and URLs
 * are translated between Chromium and the main process: kivoapp://app/x is https://app.kivoapp/x.
 */
const schemes = new Set<string>();

export function serveScheme(scheme: string): void {
  schemes.add(scheme);
}

export function toChromiumUrl(address: string): string {
  const [, scheme = "", host, rest] = /^([a-z][a-z0-9+.-]*):\/\/([^/?#]+)(.*)$/is.exec(address) ?? [];
  return schemes.has(scheme) ? `https://${host}.${scheme}${rest}` : address;
}

export function toAppUrl(address: string): string {
  const [, host, scheme = "", rest] = /^https:\/\/([^/?#]+)\.([^./?#:]+)(.*)$/s.exec(address) ?? [];
  return schemes.has(scheme) ? `${scheme}://${host}${rest}` : address;
}
