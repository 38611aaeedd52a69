import type {WindowPage} from "./platform-window.ts";

/** Returns the URL if it is safe to open in the default browser, otherwise null. */
export function externalWebUrl(value: unknown): string | null {
  if (typeof value !== "string" || !/^https?:\/\//i.test(value) || /[\0- \x7f]/.test(value)) return null;
  const url = URL.parse(value);
  return url?.host && !url.username && !url.password ? url.href : null;
}

/** Denies new windows and opens web links in the default browser. */
export function registerExternalLinks(
  contents: Pick<WindowPage, "setWindowOpenHandler">,
  openExternal: (url: string) => Promise<void>,
  onError: () => void,
): void {
  contents.setWindowOpenHandler(({url}) => {
    const address = externalWebUrl(url);
    if (address) setImmediate(() => openExternal(address).catch(onError));
    return {action: "deny"};
  });
}
