/*
 * Answers Chromium's requests for custom schemes with the handlers the app registered. Schemes
 * must be declared privileged before the app is ready, and only then can they be given a handler.
 * Once `intercept` runs, matching requests pause in Chromium, and `handleRequest` settles each by
 * blocking it, letting it continue or fulfilling it with the handler's response.
 */
import type {Protocol as ProtocolApi} from "electron";
import type {Browser, Protocol} from "../chromium/devtools.ts";
import {serveScheme, toAppUrl, toChromiumUrl} from "../chromium/urls.ts";
import {fakeApi} from "../fake-api.ts";

type SchemeHandler = Parameters<ProtocolApi["handle"]>[1];
type Paused = Protocol.Fetch.requestPausedPayload;

/** Returns whether the frame may navigate to this URL. */
export type AllowNavigation = (frameId: string, address: string) => boolean;

/** Electron's `protocol`: serves custom schemes from the app's handlers by intercepting Chromium's requests. */
export function createSchemes(isReady: () => boolean) {
  const privileged = new Set<string>();
  const handlers = new Map<string, SchemeHandler>();

  const protocol = fakeApi<ProtocolApi>("protocol", {
    registerSchemesAsPrivileged: schemes => {
      if (isReady())
        throw new Error("protocol.registerSchemesAsPrivileged should be called before app is ready");
      for (const {scheme, privileges} of schemes) {
        // All four privileges are required, because pages are served from an origin that has them
        // in any case; a scheme lacking one would behave differently here than in Electron.
        if (
          !privileges?.standard ||
          !privileges.secure ||
          !privileges.supportFetchAPI ||
          !privileges.corsEnabled
        )
          throw new Error("The stand-in runtime serves only schemes that act as an ordinary secure origin.");
        privileged.add(scheme);
        serveScheme(scheme);
      }
    },
    handle: (scheme, handler) => {
      if (!privileged.has(scheme)) throw new Error(`The scheme ${scheme} was not registered as privileged.`);
      if (handlers.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`);
      handlers.set(scheme, handler);
    },
  });

  /** Intercepts document and custom-scheme requests only; calls to the service pass through untouched. */
  function intercept(browser: Browser, allowNavigation: AllowNavigation): void {
    // The listener is attached before interception is enabled, so no paused request goes
    // unnoticed.
    browser.on("Fetch.requestPaused", paused => {
      handleRequest(browser, paused, allowNavigation).catch(error => {
        console.error(`The request for ${toAppUrl(paused.request.url)} failed: ${error}`);
        // A paused request waits until it is answered, so a failing handler must still produce a
        // reply or the page would keep loading.
        browser.notify("Fetch.failRequest", {requestId: paused.requestId, errorReason: "Failed"});
      });
    });
    // The patterns are built from the schemes known at this moment, so call this after the app has
    // registered them.
    browser.notify("Fetch.enable", {
      patterns: [
        {urlPattern: "*", resourceType: "Document"},
        ...[...privileged].map(scheme => ({urlPattern: toChromiumUrl(`${scheme}://*/*`)})),
      ],
    });
  }

  async function handleRequest(
    browser: Browser,
    paused: Paused,
    allowNavigation: AllowNavigation,
  ): Promise<void> {
    const {requestId, request, resourceType, frameId, redirectedRequestId} = paused;
    // Only the first request of a navigation is checked. One that follows a redirect carries
    // `redirectedRequestId` and passes, since its navigation was already allowed. The callback
    // receives Chromium's form of the address, not the app's.
    if (resourceType === "Document" && !redirectedRequestId && !allowNavigation(frameId, request.url)) {
      browser.notify("Fetch.failRequest", {requestId, errorReason: "Aborted"});
      return;
    }
    const url = toAppUrl(request.url);
    // `URL.protocol` ends with a colon, while handlers are keyed without it: "app:" becomes "app".
    const handler = handlers.get(new URL(url).protocol.slice(0, -1));
    // Ordinary web documents end up here, as does a privileged scheme that has no handler yet.
    if (!handler) {
      browser.notify("Fetch.continueRequest", {requestId});
      return;
    }
    // Header values are translated too, since headers such as Origin and Referer can contain page
    // addresses that the handler should see in the app's form.
    const response = await handler(
      new Request(url, {
        method: request.method,
        headers: Object.entries(request.headers).map(([name, value]) => [name, toAppUrl(value)]),
        body: request.postData,
      }),
    );
    // CDP takes the body as one base64 string, so the whole response is read first; a streamed
    // response reaches the page only when complete.
    browser.notify("Fetch.fulfillRequest", {
      requestId,
      responseCode: response.status,
      responseHeaders: [...response.headers].map(([name, value]) => ({name, value})),
      body: Buffer.from(await response.arrayBuffer()).toString("base64"),
    });
  }

  return {protocol, intercept};
}
