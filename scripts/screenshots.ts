/**
 * Takes the README's screenshots from the built program.
 *
 *   npx node scripts/screenshots.ts
 */
import {join} from "node:path";
import sharp from "sharp";
import {createExampleProject} from "#standins/service/examples/example-project.ts";
import {createService} from "#standins/service/service.ts";
import {buildProgram} from "./build.ts";
import {INTERFACE_FOLDER, launchChromiumFor, newProfile} from "./web-app.ts";

await buildProgram();
const service = createService({interfaceFolder: INTERFACE_FOLDER, agentPace: 0.4});
await service.start();
const {token, user} = service.signIn("ada@lumora.test", "Ada");
await createExampleProject(service.core, user);
const browser = await launchChromiumFor(service);
const viewport = {width: 1440, height: 1010};
const page = await (
  await newProfile(browser, service, token, {viewport, deviceScaleFactor: 1.5, reducedMotion: "reduce"})
).newPage();
const press = (name: string | RegExp) => page.getByRole("button", {name}).first().click();

async function save(name: string): Promise<void> {
  await page.mouse.move(viewport.width / 2, 0);
  // Images and syntax highlighting arrive after the first paint.
  await page.waitForTimeout(2000);
  const file = join(import.meta.dirname, `../docs/${name}.webp`);
  await sharp(await page.screenshot())
    .webp({quality: 88})
    .toFile(file);
}

try {
  await page.goto("/");
  await page.getByText("Welcome to Lumora").waitFor();
  await page.setViewportSize({...viewport, height: 680});
  await save("lobby");
  await page.setViewportSize(viewport);

  await press(/^Welcome to Lumora/);
  await press("Open browser");
  await press("New session");
  await press("Build a landing page");
  await press("Send to AI");
  await page.getByText("Completed").waitFor({timeout: 60_000});
  await save("studio");
} finally {
  await browser.close();
  await service.stop();
}
