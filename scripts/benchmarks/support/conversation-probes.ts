import type {Page} from "playwright-core";

/**
 * Runs in the page before the app. It records long tasks and, through React's DevTools hook, how many messages each
 * commit re-renders. Counting walks the fiber tree, so it is on only while `renders` is an array.
 */
const PROBES = `
  window.probes = {longTasks: [], renders: null};
  new PerformanceObserver(list => probes.longTasks.push(...list.getEntries())).observe({type: "longtask"});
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

/** Call before the page navigates. */
export async function attachProbes(page: Page) {
  await page.addInitScript(PROBES);
  const session = await page.context().newCDPSession(page);
  // Thread time leaves out the time in which other processes had the core.
  await session.send("Performance.enable", {timeDomain: "threadTicks"});

  const busyMs = async () => {
    const {metrics} = await session.send("Performance.getMetrics");
    return 1000 * (metrics.find(metric => metric.name === "TaskDuration")?.value ?? 0);
  };

  return {
    /** The main thread's CPU time during `work`, including style, layout and paint. */
    async cpuMs(work: () => Promise<unknown>): Promise<number> {
      const before = await busyMs();
      await work();
      return (await busyMs()) - before;
    },

    /** The wall-clock durations of the tasks over 50 ms during `work`. */
    async longTasks(work: () => Promise<unknown>): Promise<number[]> {
      const start = await page.evaluate<number>("performance.now()");
      await work();
      // Entries are delivered asynchronously.
      await page.waitForTimeout(200);
      return page.evaluate(
        `probes.longTasks.filter(task => task.startTime > ${start}).map(task => task.duration)`,
      );
    },

    /** How many messages each commit re-rendered during `work`. */
    async renders(work: () => Promise<unknown>): Promise<number[]> {
      await page.evaluate("probes.renders = []");
      await work();
      return page.evaluate("{const {renders} = probes; probes.renders = null; renders}");
    },
  };
}
