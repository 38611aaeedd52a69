import {expect, test} from "vitest";
import {launchBrowsers, startWebService} from "./support/browser.ts";

test("emblem sprites are hidden while they cannot be loaded, and appear once they can", async () => {
  const newBrowser = await launchBrowsers(await startWebService());
  const page = await (await newBrowser()).newPage();
  await page.clock.install();
  await page.route("**/*.webp", route => route.abort());
  await page.goto("/");
  await page.getByLabel("Email address").waitFor();
  const sprites = page.locator(".cube-scene img");
  const visibleSprites = () => sprites.filter({visible: true}).count();
  const total = await sprites.count();
  expect(total).toBeGreaterThan(0);
  await expect.poll(visibleSprites).toBe(0);

  await page.unrouteAll();
  await expect
    .poll(async () => {
      await page.clock.fastForward(30_000);
      return visibleSprites();
    })
    .toBe(total);
});
