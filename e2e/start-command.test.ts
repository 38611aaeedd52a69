import {spawn} from "node:child_process";
import {once} from "node:events";
import {join} from "node:path";
import {chromium} from "playwright-core";
import {expect, onTestFinished, test} from "vitest";
import {findChromium} from "#scripts/chromium.ts";

// Other platforms always have a display, so the command would launch Electron.
test.runIf(process.platform === "linux")(
  "the start script prints a URL and a sign-in link, seeds an example project and exits on Ctrl-C",
  async () => {
    const program = spawn(process.execPath, ["scripts/start.ts"], {
      cwd: join(import.meta.dirname, ".."),
      env: {...process.env, NODE_ENV: undefined, DISPLAY: undefined, WAYLAND_DISPLAY: undefined},
      stdio: ["ignore", "pipe", "inherit"],
    });
    onTestFinished(() => void program.kill("SIGKILL"));
    let output = "";
    program.stdout.on("data", text => {
      output += text;
    });
    const printed = async (line: RegExp) => {
      await expect.poll(() => output).toMatch(line);
      return line.exec(output)?.[1] ?? "";
    };

    const browser = await chromium.launch({executablePath: findChromium()});
    onTestFinished(() => browser.close());
    const page = await browser.newPage({ignoreHTTPSErrors: true});
    await page.goto(await printed(/^Open (https:\S+)/m));
    await page.getByLabel("Email address").fill("grace@lumora.test");
    await page.getByRole("button", {name: "Continue with email"}).click();
    await page.getByRole("heading", {name: "Check your inbox."}).waitFor();
    await page.goto(await printed(/^Sign-in link for grace@lumora\.test:\n\s+(\S+)/m));
    await page.getByLabel("Your name").fill("Grace");
    await page.getByRole("button", {name: "Continue to projects"}).click();
    await page.getByRole("button", {name: /^Welcome to Lumora/}).waitFor();

    const ended = once(program, "exit");
    program.kill("SIGINT");
    expect(await ended).toEqual([0, null]);
  },
);
