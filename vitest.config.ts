import react from "@vitejs/plugin-react";
import {playwright} from "@vitest/browser-playwright";
import {defineConfig} from "vitest/config";
import {launchOptions} from "./scripts/chromium.ts";

/** Polling assertions must tolerate a heavily loaded machine. */
const expectOptions = {poll: {timeout: 30_000}};

/** Three projects: unit tests in Node, component tests in Chromium, and end-to-end tests of the built app. */
export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "node",
          include: ["{shell,shared,src,standins,scripts,tobble,native,assets}/**/*.test.ts"],
          // Some tests start Git hundreds of times.
          testTimeout: 180_000,
          hookTimeout: 60_000,
          expect: expectOptions,
        },
      },
      {
        plugins: [react()],
        // Pre-bundle all dependencies up front: one that is discovered late reloads the page mid-test.
        optimizeDeps: {entries: ["src/**/*.tsx", "src/**/*.worker.ts"]},
        test: {
          name: "page",
          include: ["src/**/*.test.tsx"],
          setupFiles: ["src/testing/page-setup.ts"],
          // Well above the polling timeout: one test may wait several times.
          testTimeout: 120_000,
          expect: expectOptions,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({launchOptions: launchOptions()}),
            instances: [{browser: "chromium", viewport: {width: 1265, height: 800}}],
          },
        },
      },
      {
        test: {
          name: "journeys",
          include: ["e2e/**/*.test.ts"],
          testTimeout: 360_000,
          hookTimeout: 60_000,
          expect: expectOptions,
          // Each test launches its own browsers, so they run last and with limited concurrency.
          maxWorkers: 4,
          sequence: {groupOrder: 1},
        },
      },
    ],
  },
});
