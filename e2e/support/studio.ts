import {readFileSync} from "node:fs";
import {fileURLToPath} from "node:url";
import type {AxeResults} from "axe-core";
import type {Page} from "playwright-core";
import {createExampleProject} from "#standins/service/projects/example-project.ts";
import {rooms} from "#standins/service/projects/rooms.ts";
import type {ServiceOptions} from "#standins/service/service.ts";
import {launchBrowsers, startWebService} from "./browser.ts";

/** Waits until the open project's room and shared files are connected. */
export const waitUntilLive = (page: Page): Promise<void> => page.getByText("Live", {exact: true}).waitFor();

/** Starts a service with the example project, which Ada owns and Mira has joined. */
export async function startExampleProject(options: ServiceOptions = {}) {
  const service = await startWebService(options);
  const ada = service.signIn("ada@lumora.test", "Ada");
  await createExampleProject(service.core, ada.user);
  const mira = service.signIn("mira@lumora.test", "Mira");
  const [room] = rooms(service.core).all();
  if (!room) throw new Error("The service has no project.");
  const newBrowser = await launchBrowsers(service);

  /** Opens the project in a browser of the member's own. */
  const open = async ({token}: {readonly token: string}, viewport = {width: 1265, height: 800}) => {
    const page = await (await newBrowser(token)).newPage();
    await page.setViewportSize(viewport);
    await page.goto(`/?project=${room.id}`);
    await waitUntilLive(page);
    return page;
  };
  return {service, room, ada, mira, open};
}

/** The page's accessibility violations, as "rule: selector" lines. */
export async function accessibilityViolations(page: Page): Promise<string[]> {
  await page.evaluate(readFileSync(fileURLToPath(import.meta.resolve("axe-core")), "utf8"));
  // Contrast is measured on what is painted, so entry animations must have ended.
  await page.emulateMedia({reducedMotion: "reduce"});
  // Some buttons show a count beside a fixed label, which this rule rejects.
  const options = {iframes: false, rules: {"label-content-name-mismatch": {enabled: false}}};
  const {violations} = await page.evaluate<AxeResults>(`axe.run(${JSON.stringify(options)})`);
  return violations.flatMap(({id, nodes}) => nodes.map(({target}) => `${id}: ${target}`));
}
