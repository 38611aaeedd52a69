import {accessSync, constants} from "node:fs";
import {delimiter, join} from "node:path";

const NAMES = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome"];

/** The Chromium for tests and the stand-in runtime: CHROMIUM_PATH, or else the first one on PATH. */
export function findChromium(): string {
  const chosen = process.env.CHROMIUM_PATH;
  if (chosen) return chosen;
  for (const folder of (process.env.PATH ?? "").split(delimiter))
    for (const name of NAMES) {
      const file = join(folder, name);
      try {
        accessSync(file, constants.X_OK);
        return file;
      } catch {
        // Not executable here; keep searching.
      }
    }
  throw new Error("Chromium was not found. Install it, or set CHROMIUM_PATH to its executable.");
}

/** Chromium renders its own toolbar in extra processes, even when headless. They double the cost of a window. */
export const BROWSER_UI_FEATURES = [
  "InitialWebUI",
  "PreloadTopChromeWebUI",
  "WebUIOmniboxAimPopup",
  "WebUIOmniboxFullPopup",
  "WebUIOmniboxPopup",
];

/** Only the last `--disable-features` counts, so ours repeats those of Playwright's defaults that matter here. */
const PLAYWRIGHT_FEATURES = [
  "AimEnabled",
  "AvoidCorsURLLoaderRestartOnRedirect",
  "AvoidUnnecessaryBeforeUnloadCheckSync",
  "DestroyProfileOnBrowserClose",
  "HttpsUpgrades",
  "LensOverlay",
  "MediaRouter",
  "NetworkTimeServiceQuerying",
  "OptimizationHints",
  "PaintHolding",
  "PreconnectToSearch",
  "ThirdPartyStoragePartitioning",
];

/** Playwright's launch options, with extra command-line `switches`. */
export const launchOptions = (...switches: string[]) => ({
  executablePath: findChromium(),
  args: [`--disable-features=${[...BROWSER_UI_FEATURES, ...PLAYWRIGHT_FEATURES].join()}`, ...switches],
});
