import type {WindowPage} from "../windows/platform-window.ts";

/** The address of a web page that may open in the system's browser, or null. */
export function externalWebUrl(value: unknown): string | null {
  if (typeof value !== "string" || !/^https?:\/\//i.test(value) || /[\0- \x7f]/.test(value)) return null;
  const url = URL.parse(value);
  return url?.host && !url.username && !url.password ? url.href : null;
}

/** Pages open no windows of their own; links to the web go to the system's browser. */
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
