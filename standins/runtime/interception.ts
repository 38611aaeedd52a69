/*
 * Answers requests for the program's own schemes with its handlers, by pausing them in the browser
 * before they reach the network. Schemes are registered first, then interception is switched on
 * for them and for all documents, and each paused request is refused, passed on or fulfilled.
 * Addresses and header values are translated between the form that pages use and the form that the
 * shell uses.
 */
import type {Protocol as ProtocolApi} from "electron";
import {serveScheme, toPage, toShell} from "./addresses.ts";
import type {Browser, Protocol} from "./devtools.ts";
import {playing} from "./playing.ts";

type SchemeHandler = Parameters<ProtocolApi["handle"]>[1];
type Paused = Protocol.Fetch.requestPausedPayload;

/** Decides on documents: whether this frame may show this address. */
export type AdmitDocument = (frameId: string, address: string) => boolean;

/** The private schemes of the program, answered by its own handlers inside the browser's pages. */
export function createSchemes(isReady: () => boolean) {
  const privileged = new Set<string>();
  const handlers = new Map<string, SchemeHandler>();

  const protocol = playing<ProtocolApi>("protocol", {
    registerSchemesAsPrivileged: schemes => {
      // Interception turns the registered schemes into patterns once, so they have to be known
      // early.
      if (isReady())
        throw new Error("protocol.registerSchemesAsPrivileged should be called before app is ready");
      for (const {scheme, privileges} of schemes) {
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
      // Without registration no pattern would cover the scheme, and its requests other than
      // documents would never get here.
      if (!privileged.has(scheme)) throw new Error(`The scheme ${scheme} was not registered as privileged.`);
      if (handlers.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`);
      handlers.set(scheme, handler);
    },
  });

  /** Steps in front of the browser's network. The service's own requests are not among those that it stops. */
  function intercept(browser: Browser, admit: AdmitDocument): void {
    // Listening starts before pausing is enabled, so no paused request goes unnoticed. A paused
    // request hangs until it gets an order, which is why a failure in a handler is turned into a
    // failed request.
    browser.on("Fetch.requestPaused", paused => {
      answer(browser, paused, admit).catch(error => {
        console.error(`The request for ${toShell(paused.request.url)} failed: ${error}`);
        browser.tell("Fetch.failRequest", {requestId: paused.requestId, errorReason: "Failed"});
      });
    });
    browser.tell("Fetch.enable", {
      patterns: [
        {urlPattern: "*", resourceType: "Document"},
        ...[...privileged].map(scheme => ({urlPattern: toPage(`${scheme}://*/*`)})),
      ],
    });
  }

  async function answer(browser: Browser, paused: Paused, admit: AdmitDocument): Promise<void> {
    const {requestId, request, resourceType, frameId, redirectedRequestId} = paused;
    // A redirected document is not asked about again, since the request that led to it was already
    // admitted.
    if (resourceType === "Document" && !redirectedRequestId && !admit(frameId, request.url)) {
      browser.tell("Fetch.failRequest", {requestId, errorReason: "Aborted"});
      return;
    }
    const url = toShell(request.url);
    const handler = handlers.get(new URL(url).protocol.slice(0, -1));
    if (!handler) {
      browser.tell("Fetch.continueRequest", {requestId});
      return;
    }
    const response = await handler(
      new Request(url, {
        method: request.method,
        headers: Object.entries(request.headers).map(([name, value]) => [name, toShell(value)]),
        body: request.postData,
      }),
    );
    // The browser expects the body in base64 and in one piece, so a handler's stream reaches the
    // page only after it has ended.
    browser.tell("Fetch.fulfillRequest", {
      requestId,
      responseCode: response.status,
      responseHeaders: [...response.headers].map(([name, value]) => ({name, value})),
      body: Buffer.from(await response.arrayBuffer()).toString("base64"),
    });
  }

  return {protocol, intercept};
}
