/**
 * Measures the main-thread cost of emblems in a long project list, idle and while scrolling.
 *
 *   npm run bench -- emblems [--projects 60]
 */
import {parseArgs} from "node:util";
import {rooms} from "#standins/service/projects/rooms.ts";
import {createService} from "#standins/service/service.ts";
import {INTERFACE_FOLDER, launchChromiumFor, newProfile} from "../web-app.ts";

const {values} = parseArgs({options: {projects: {type: "string", default: "60"}}});

const service = createService({interfaceFolder: INTERFACE_FOLDER});
await service.start();
const {token, user} = service.signIn("ada@lumora.test", "Ada");
for (let index = 1; index <= Number(values.projects); index++)
  rooms(service.core).create(user, `Project ${index}`);

const chrome = await launchChromiumFor(service);

/**
 * Runs in the page: scrolls down and back up, one notch per frame, and returns the durations of long tasks.
 */
const SCROLL = `(async () => {
  const list = document.querySelector(".lobby");
  const long = [];
  new PerformanceObserver(list => long.push(...list.getEntries())).observe({type: "longtask"});
  for (const notch of [60, -60])
    for (let before = -1; list.scrollTop !== before; ) {
      before = list.scrollTop;
      list.scrollTop += notch;
      await new Promise(requestAnimationFrame);
    }
  // Long task entries are delivered asynchronously.
  await new Promise(resolve => setTimeout(resolve, 100));
  return long.map(({duration}) => duration);
})()`;

async function measure(name: string, style: string): Promise<void> {
  const browser = await newProfile(chrome, service, token);
  const page = await browser.newPage();
  await page.goto("/");
  await page.locator(".project-row").last().waitFor();
  if (style) await page.addStyleTag({content: style});
  await page.waitForLoadState("networkidle");
  const session = await browser.newCDPSession(page);
  await session.send("Performance.enable");
  const busy = async () => {
    const {metrics} = await session.send("Performance.getMetrics");
    return 1000 * (metrics.find(metric => metric.name === "TaskDuration")?.value ?? 0);
  };
  const start = await busy();
  await page.waitForTimeout(3000);
  const busyAfterIdle = await busy();
  const long = await page.evaluate<number[]>(SCROLL);
  const scrolled = await busy();
  console.log(
    `${name.padEnd(18)} idle ${((busyAfterIdle - start) / 3).toFixed(1)} ms a second; scrolling ${(scrolled - busyAfterIdle).toFixed(0)} ms, ` +
      (long.length ? `tasks of ${long.join(", ")} ms` : "no task above 50 ms"),
  );
  await browser.close();
}

try {
  await measure("with emblems", "");
  await measure(
    "without emblems",
    ".cube-view {visibility: hidden; animation: none} .cube-view > * {display: none}",
  );
} finally {
  await chrome.close();
  await service.stop();
}
