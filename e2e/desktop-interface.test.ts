import {expect, test} from "vitest";
import type {StandInService} from "../standins/service/service.ts";
import {type DesktopOptions, launchDesktop} from "./support/desktop.ts";
import {serviceEnvironment, startService} from "./support/service.ts";

const start = (service: StandInService, options: DesktopOptions = {}) =>
  launchDesktop({
    storePhrase: "a key store of this test",
    serviceCertificate: service.certificate(),
    env: serviceEnvironment(service),
    ...options,
  });

test("a newcomer signs in from the mail, makes a project and comes back to it", async () => {
  const service = await startService();
  const desktop = await start(service);
  const page = await desktop.window();
  await page.getByLabel("Email address").fill("grace@lumora.test");
  await page.getByRole("button", {name: "Continue with email"}).click();
  await page.getByRole("heading", {name: "Check your inbox."}).waitFor();
  await desktop.launchAgain(service.outbox.at(-1)?.link ?? "");
  await page.getByLabel("Your name").fill("Grace");
  await page.getByRole("button", {name: "Continue to projects"}).click();
  await page.getByLabel("Project name").fill("Tide tables");
  await page.getByRole("button", {name: "Create project"}).click();
  await page.getByText("Live", {exact: true}).waitFor();
  await expect.poll(desktop.windows).toMatchObject([{title: "Tide tables"}]);
  await desktop.quit();
  expect(await desktop.waitForExit()).toBe(0);

  const again = await start(service, {home: desktop.home});
  await (await again.window()).getByText("Live", {exact: true}).waitFor();
  await expect.poll(again.windows).toMatchObject([{title: "Tide tables"}]);
});
