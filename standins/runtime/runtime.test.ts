import {join} from "node:path";
import {expect, test} from "vitest";
import {launchDesktop} from "../../e2e/support/desktop.ts";

const program = join(import.meta.dirname, "fixture/main.ts");

test("shows a page of the private scheme and carries its requests to the shell", async () => {
  const desktop = await launchDesktop({program});
  const page = await desktop.window();
  expect(await page.title()).toBe("Fixture");
  expect(await page.evaluate("fixture.greeting")).toBe("--greeting=hello");
  const bytes = await page.evaluate(
    "fixture.echo({bytes: new Uint8Array([1, 2, 255]), gone: undefined}).then(v => [v.bytes instanceof Uint8Array, ...v.bytes, 'gone' in v])",
  );
  expect(bytes).toEqual([true, 1, 2, 255, true]);
  const t = performance.now();
  await desktop.quit().catch(() => {});
  console.log(await desktop.waitForExit(), performance.now() - t, desktop.output());
});
