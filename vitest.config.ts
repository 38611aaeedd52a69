import react from "@vitejs/plugin-react";
import {playwright} from "@vitest/browser-playwright";
import {defineConfig} from "vitest/config";
import {findChromium} from "./scripts/chromium.ts";

/** What waits for something to happen waits long enough for a machine that is busy. */
const patience = {poll: {timeout: 15_000}};

/** Three kinds of tests: rules in Node, screens in a real browser, journeys through the built program. */
export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "node",
          include: ["{shell,shared,src,standins,scripts,tobble,native,assets}/**/*.test.ts"],
          testTimeout: 20_000,
          expect: patience,
        },
      },
      {
        plugins: [react()],
        // The packages of every screen are found before the first test: found late, one reloads the page under it.
        optimizeDeps: {entries: ["src/**/*.tsx"]},
        test: {
          name: "page",
          include: ["src/**/*.test.tsx"],
          expect: patience,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({launchOptions: {executablePath: findChromium()}}),
            instances: [{browser: "chromium", viewport: {width: 1265, height: 800}}],
          },
        },
      },
      {
        test: {
          name: "journeys",
          include: ["e2e/**/*.test.ts"],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: patience,
          // Each starts browsers of its own, so they come last and few at a time.
          maxWorkers: 4,
          sequence: {groupOrder: 1},
        },
      },
    ],
  },
});
