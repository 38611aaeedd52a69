import type {Page} from "playwright-core";

/**
 * Runs in the page before the app. Through React's DevTools hook it records how many messages each commit
 * re-renders. Counting walks the fiber tree, so it is on only while `renders` is an array.
 */
const PROBES = `
  window.probes = {renders: null};
  const renderedMessages = fiber => {
    const before = fiber.alternate;
    if (!before) return 0;
    if (fiber.type === "article") return Number(fiber.memoizedProps !== before.memoizedProps);
    let count = 0;
    if (fiber.child !== before.child)
      for (let child = fiber.child; child; child = child.sibling) count += renderedMessages(child);
    return count;
  };
  window.__REACT_DEVTOOLS_GLOBAL_HOOK__ = {
    supportsFiber: true,
    inject: () => 1,
    onCommitFiberRoot: (_, root) => probes.renders?.push(renderedMessages(root.current)),
  };
`;

/**
 * Playwright enables the network inspector, which re-encodes every WebSocket frame on the page's main thread. For a
 * room snapshot of a megabyte that takes several times as long as receiving it. No public API turns it off.
 */
export async function disableNetworkInspector(page: Page): Promise<void> {
  const {delegate} = Reflect.get(page, "_connection").toImpl(page);
  await delegate._mainFrameSession._client.send("Network.disable");
}

/** Call before the page navigates. */
export async function attachProbes(page: Page) {
  await page.addInitScript(PROBES);
  const session = await page.context().newCDPSession(page);
  // Thread time leaves out the time in which other processes had the core.
  await session.send("Performance.enable", {timeDomain: "threadTicks"});

  const totalMs = async (...names: readonly string[]) => {
    const {metrics} = await session.send("Performance.getMetrics");
    return metrics.reduce((total, {name, value}) => total + (names.includes(name) ? 1000 * value : 0), 0);
  };

  return {
    /** The main thread's CPU time during `work`, including style, layout and paint. */
    async cpuMs(work: () => Promise<unknown>): Promise<number> {
      const before = await totalMs("TaskDuration");
      await work();
      return (await totalMs("TaskDuration")) - before;
    },

    /** The part of `cpuMs` that scripts, styles and layout take, without animation frames and paint. */
    async scriptAndLayoutMs(work: () => Promise<unknown>): Promise<number> {
      const names = ["ScriptDuration", "RecalcStyleDuration", "LayoutDuration"];
      const before = await totalMs(...names);
      await work();
      return (await totalMs(...names)) - before;
    },

    /** How many messages each commit re-rendered during `work`. */
    async renders(work: () => Promise<unknown>): Promise<number[]> {
      await page.evaluate("probes.renders = []");
      await work();
      return page.evaluate("{const {renders} = probes; probes.renders = null; renders}");
    },
  };
}
