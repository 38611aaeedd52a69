import type {Browser, DevtoolsSession} from "./devtools.ts";
import {CONNECTION, type ShellMessage, type WindowLook} from "./page-script.ts";

export interface Size {
  readonly width: number;
  readonly height: number;
}

interface Target {
  readonly id: string;
  readonly session: DevtoolsSession;
}

export interface PageTargetOptions {
  readonly browser: Browser;
  /** Runs in every new document before the page's own scripts. */
  readonly script: string;
  readonly size: Size;
  readonly onSession: (session: DevtoolsSession) => void;
  readonly onGone: () => void;
}

/** The source that hands a message to a page's hidden end of the connection, where there is one. */
const delivery = (message: ShellMessage) =>
  `globalThis.${CONNECTION}?.(${JSON.stringify(JSON.stringify(message))})`;

/** A page in the browser that shows nothing yet. What it is told before it exists reaches it in order. */
export function createPageTarget({browser, script, size: firstSize, onSession, onGone}: PageTargetOptions) {
  let size = firstSize;
  let look: WindowLook = {focused: false, visible: false};
  let lookScript: string | undefined;
  let isOnline = true;
  let currentId = "";
  let current = begin();

  function begin(): Promise<Target> {
    const opening = open();
    // The page may be closed before it is there. Whoever waits for it hears of that.
    opening.catch(() => {});
    return opening;
  }

  async function open(): Promise<Target> {
    const {targetId} = await browser.send("Target.createTarget", {url: "about:blank", newWindow: true});
    const session = await browser.attach(targetId);
    currentId = targetId;
    onSession(session);
    const prepared = Promise.all([
      session.send("Page.enable"),
      session.send("Page.setLifecycleEventsEnabled", {enabled: true}),
      session.send("Runtime.enable"),
      session.send("Runtime.addBinding", {name: CONNECTION}),
      session.send("Page.addScriptToEvaluateOnNewDocument", {source: script}),
    ]);
    showLook(session);
    showSize(session);
    showNetwork(session);
    // A document that loads before the page took all of this in would be without it.
    await prepared;
    return {id: targetId, session};
  }

  function run(action: (session: DevtoolsSession) => void): void {
    current.then(
      ({session}) => action(session),
      () => {},
    );
  }

  /** Tells the document that is there, and every later one before its scripts run. */
  function showLook(session: DevtoolsSession): void {
    const source = delivery({type: "look", look});
    session.send("Page.addScriptToEvaluateOnNewDocument", {source, runImmediately: true}).then(
      ({identifier}) => {
        if (lookScript) session.tell("Page.removeScriptToEvaluateOnNewDocument", {identifier: lookScript});
        lookScript = identifier;
      },
      () => {},
    );
  }

  function showSize(session: DevtoolsSession): void {
    const {width, height} = size;
    session.tell("Emulation.setDeviceMetricsOverride", {width, height, deviceScaleFactor: 0, mobile: false});
  }

  const showNetwork = (session: DevtoolsSession) =>
    session.tell("Network.emulateNetworkConditions", {
      offline: !isOnline,
      latency: 0,
      downloadThroughput: -1,
      uploadThroughput: -1,
    });

  const discard = (target: Promise<Target>) =>
    target.then(
      ({id}) => browser.tell("Target.closeTarget", {targetId: id}),
      () => {},
    );

  browser.on("Target.targetDestroyed", ({targetId}) => {
    if (targetId === currentId) onGone();
  });

  return {
    run,
    id: () => current.then(({id}) => id),
    isMainFrame: (frameId: string) => frameId === currentId,
    /** Without a document's own context, whichever document is there hears it. */
    deliver: (message: ShellMessage, uniqueContextId?: string) =>
      run(session => session.tell("Runtime.evaluate", {expression: delivery(message), uniqueContextId})),
    setLook: (next: WindowLook) => {
      look = next;
      run(showLook);
    },
    setSize: (next: Size) => {
      size = next;
      run(showSize);
    },
    setOnline: (next: boolean) => {
      isOnline = next;
      run(showNetwork);
    },
    /** Once its process ended, a page never comes back to the browser's other clients; a fresh one can follow. */
    replace: () => {
      const ended = current;
      lookScript = undefined;
      current = begin();
      current.then(
        () => discard(ended),
        () => {},
      );
    },
    discard: () => discard(current),
  };
}

export type PageTarget = ReturnType<typeof createPageTarget>;
