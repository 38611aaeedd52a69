import {readFileSync} from "node:fs";
import {fileURLToPath} from "node:url";
import type {AxeResults} from "axe-core";
import type {BrowserContext, Page, ViewportSize} from "playwright-core";
import {accounts} from "#standins/service/accounts/accounts.ts";
import {createExampleProject} from "#standins/service/examples/example-project.ts";
import {type Room, rooms} from "#standins/service/projects/rooms.ts";
import type {ServiceOptions, StandInService} from "#standins/service/service.ts";
import {launchBrowsers, startWebService} from "./browser.ts";
import {type DesktopOptions, launchDesktopFor, signInDesktop} from "./desktop.ts";
import {startService} from "./service.ts";

/** Waits until the open project's room and shared files are connected. */
export async function waitUntilLive(page: Page): Promise<void> {
  try {
    await page.getByText("Live", {exact: true}).waitFor();
  } catch (cause) {
    throw new Error(`The project is not live. The window shows:\n${await page.innerText("body")}`, {cause});
  }
}

async function openPage(
  browser: BrowserContext,
  room: Room,
  viewport = {width: 1265, height: 800},
): Promise<Page> {
  const page = await browser.newPage();
  await page.setViewportSize(viewport);
  await page.goto(`/?project=${room.id}`);
  await waitUntilLive(page);
  return page;
}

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
  const open = async ({token}: {readonly token: string}, viewport?: ViewportSize) =>
    openPage(await newBrowser(token), room, viewport);
  return {service, room, ada, mira, open};
}

const OWNER = {email: "ada@lumora.test", name: "Ada"};

export interface ProjectOptions extends ServiceOptions {
  /** Runs before the project is opened. */
  readonly seed?: (service: StandInService, room: Room) => void;
}

function createProject(service: StandInService, seed: ProjectOptions["seed"]) {
  const user = accounts(service.core).userFor(OWNER.email, OWNER.name);
  const room = rooms(service.core).create(user, "Tide tables");
  seed?.(service, room);
  return {service, user, room};
}

export const composerField = (page: Page) => page.locator("#composer");

/** Starts a service and opens Ada's new project "Tide tables" in a browser. */
export async function openProjectInBrowser({seed, ...options}: ProjectOptions = {}) {
  const project = createProject(await startWebService(options), seed);
  const {service, room} = project;
  const newBrowser = await launchBrowsers(service);

  const open = async (token: string) => openPage(await newBrowser(token), room);

  return {
    ...project,
    page: await open(service.signIn(OWNER.email, OWNER.name).token),
    /** Adds a member and opens the project in a browser of their own. */
    join(name: string): Promise<Page> {
      const {token, user} = service.signIn(`${name.toLowerCase()}@lumora.test`, name);
      rooms(service.core).join(room, user, "editor");
      return open(token);
    },
  };
}

/** Starts a service and opens Ada's new project "Tide tables" in a desktop window. */
export async function openProjectOnDesktop({seed, ...options}: ProjectOptions = {}, launch?: DesktopOptions) {
  const project = createProject(await startService(options), seed);
  const desktop = await launchDesktopFor(project.service, launch);
  const page = await signInDesktop(project.service, desktop, OWNER.email);
  await page.getByRole("button", {name: project.room.name}).first().click();
  await waitUntilLive(page);
  return {...project, desktop, page};
}

/** Types a message and presses Enter. Returns once the send has ended, successfully or not. */
export async function sendMessage(page: Page, text: string): Promise<void> {
  await composerField(page).fill(text);
  await page.locator(".composer-send:enabled").waitFor();
  await composerField(page).press("Enter");
  await page.locator("#composer:enabled").waitFor();
}

/** The transcript's messages that contain the text. */
export const messagesWith = (page: Page, role: "user" | "assistant", text: string | RegExp) =>
  page
    .locator(role === "user" ? ".own-message, .teammate-message" : ".assistant-message")
    .filter({hasText: text});

/** The elements that are exempt from an axe rule, by rule. */
const EXEMPT_ELEMENTS: Partial<Record<string, string>> = {
  // Every reply numbers its regions from "Assistant message 1".
  "landmark-unique": ".assistant-text-block",
  // A timeline row is named by the call's full title, a toast by its action, and the archive without its count.
  "label-content-name-mismatch":
    ".trace-button, .chat-toast > .people-row, .archived-sessions > .sidebar-row",
};

/** The page's accessibility violations, as "rule: selector" lines. */
export async function accessibilityViolations(page: Page): Promise<string[]> {
  await page.evaluate(readFileSync(fileURLToPath(import.meta.resolve("axe-core")), "utf8"));
  // Contrast is measured on what is painted, so entry animations must have ended.
  await page.emulateMedia({reducedMotion: "reduce"});
  const options = {iframes: false, rules: {"label-content-name-mismatch": {enabled: true}}};
  const {violations} = await page.evaluate<AxeResults>(`axe.run(${JSON.stringify(options)})`);
  const lines: string[] = [];
  for (const {id, nodes} of violations)
    for (const {target} of nodes) {
      const exempt = EXEMPT_ELEMENTS[id];
      if (exempt && (await page.locator(`${target}:is(${exempt})`).count())) continue;
      lines.push(`${id}: ${target}`);
    }
  return lines;
}

/** The desktop's smallest window, and a laptop's browser under its toolbars. */
const SMALL_WINDOWS = [
  {width: 850, height: 600},
  {width: 1366, height: 650},
];

/** Lists the page's controls that stay cut off, or covered by their own panel, after scrolling to them. */
const LIST_UNREACHABLE = `(() => {
  const panelOf = element => element.closest(".modal, [role=dialog], aside");
  const isReachable = control => {
    control.scrollIntoView({block: "center", inline: "center", behavior: "instant"});
    const {x, y, width, height} = control.getBoundingClientRect();
    const hit = document.elementFromPoint(x + width / 2, y + height / 2);
    if (!hit) return false;
    const isControl = control.contains(hit) || hit.contains(control) || hit.closest("label")?.control === control;
    // Side panels may float over the content behind them.
    return isControl || panelOf(hit) !== panelOf(control);
  };
  const modal = [...document.querySelectorAll("[aria-modal=true]")].at(-1);
  return [...(modal ?? document).querySelectorAll("a[href], button, input, select, textarea")]
    .filter(control => control.checkVisibility({visibilityProperty: true, opacityProperty: true}))
    .filter(control => !control.closest("[inert], .skip-link") && !isReachable(control))
    .map(control => control.ariaLabel || control.textContent || control.outerHTML);
})()`;

/** The controls that cannot be scrolled into view in a small window. */
export async function unreachableControls(page: Page): Promise<string[]> {
  const size = page.viewportSize();
  const lines: string[] = [];
  for (const small of SMALL_WINDOWS) {
    await page.setViewportSize(small);
    await page.evaluate("new Promise(requestAnimationFrame)");
    for (const control of await page.evaluate<string[]>(LIST_UNREACHABLE))
      lines.push(`${small.width} × ${small.height}: ${control}`);
  }
  if (size) await page.setViewportSize(size);
  return lines;
}
