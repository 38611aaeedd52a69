import type {Browser, DevtoolsSession} from "./devtools.ts";
import {BINDING_NAME, type ShellMessage, type WindowPresence} from "./page-script.ts";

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
  readonly onDestroyed: () => void;
}

/** Returns a script that passes `message` to the page's receiver, if one is installed. */
const delivery = (message: ShellMessage) =>
  `globalThis.${BINDING_NAME}?.(${JSON.stringify(JSON.stringify(message))})`;

/** A Chromium page target. Commands issued before the target exists are queued in order. */
export function createPageTarget({
  browser,
  script,
  size: firstSize,
  onSession,
  onDestroyed,
}: PageTargetOptions) {
  let size = firstSize;
  let presence: WindowPresence = {focused: false, visible: false};
  let presenceScript: string | undefined;
  let isOnline = true;
  let currentId = "";
  let current = begin();

  function begin(): Promise<Target> {
    const opening = open();
    // The page may close before it opens; callers that await it still get the rejection.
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
      session.send("Runtime.addBinding", {name: BINDING_NAME}),
      session.send("Page.addScriptToEvaluateOnNewDocument", {source: script}),
    ]);
    applyPresence(session);
    applySize(session);
    applyNetwork(session);
    // A document loaded before these commands complete would miss the binding and the preload script.
    await prepared;
    return {id: targetId, session};
  }

  function run(action: (session: DevtoolsSession) => void): void {
    current.then(
      ({session}) => action(session),
      () => {},
    );
  }

  /** Applies to the current document, and to later ones before their scripts run. */
  function applyPresence(session: DevtoolsSession): void {
    const source = delivery({type: "presence", presence});
    session.send("Page.addScriptToEvaluateOnNewDocument", {source, runImmediately: true}).then(
      ({identifier}) => {
        if (presenceScript)
          session.notify("Page.removeScriptToEvaluateOnNewDocument", {identifier: presenceScript});
        presenceScript = identifier;
      },
      () => {},
    );
  }

  function applySize(session: DevtoolsSession): void {
    const {width, height} = size;
    session.notify("Emulation.setDeviceMetricsOverride", {
      width,
      height,
      deviceScaleFactor: 0,
      mobile: false,
    });
  }

  const applyNetwork = (session: DevtoolsSession) =>
    session.notify("Network.emulateNetworkConditions", {
      offline: !isOnline,
      latency: 0,
      downloadThroughput: -1,
      uploadThroughput: -1,
    });

  const discard = (target: Promise<Target>) =>
    target.then(
      ({id}) => browser.notify("Target.closeTarget", {targetId: id}),
      () => {},
    );

  browser.on("Target.targetDestroyed", ({targetId}) => {
    if (targetId === currentId) onDestroyed();
  });

  return {
    run,
    id: () => current.then(({id}) => id),
    isMainFrame: (frameId: string) => frameId === currentId,
    /** Without `uniqueContextId`, the message goes to the current document. */
    deliver: (message: ShellMessage, uniqueContextId?: string) =>
      run(session => session.notify("Runtime.evaluate", {expression: delivery(message), uniqueContextId})),
    setPresence: (next: WindowPresence) => {
      presence = next;
      run(applyPresence);
    },
    setSize: (next: Size) => {
      size = next;
      run(applySize);
    },
    setOnline: (next: boolean) => {
      isOnline = next;
      run(applyNetwork);
    },
    /** Other CDP clients never see a crashed target recover, so it is replaced with a new one. */
    replace: () => {
      const ended = current;
      presenceScript = undefined;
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
