/**
 * Chromium cannot be told of a new scheme. So pages live on an ordinary secure origin, and every address is
 * translated where it passes between Chromium and the shell: kivoapp://app/x is https://app.kivoapp/x.
 */
const schemes = new Set<string>();

export function serveScheme(scheme: string): void {
  schemes.add(scheme);
}

export function toPage(address: string): string {
  const [, scheme = "", host, rest] = /^([a-z][a-z0-9+.-]*):\/\/([^/?#]+)(.*)$/is.exec(address) ?? [];
  return schemes.has(scheme) ? `https://${host}.${scheme}${rest}` : address;
}

export function toShell(address: string): string {
  const [, host, scheme = "", rest] = /^https:\/\/([^/?#]+)\.([^./?#:]+)(.*)$/s.exec(address) ?? [];
  return schemes.has(scheme) ? `${scheme}://${host}${rest}` : address;
}
