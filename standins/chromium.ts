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

/** How long automation waits for a page or process. Generous, because the machine may be heavily loaded. */
export const WAIT_TIMEOUT_MS = 90_000;

/** These start extra renderers (a spare one, and the toolbar's even when headless), doubling a window's cost. */
export const EXTRA_RENDERER_FEATURES = [
  "InitialWebUI",
  "PreloadTopChromeWebUI",
  "SpareRendererForSitePerProcess",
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
  args: [`--disable-features=${[...EXTRA_RENDERER_FEATURES, ...PLAYWRIGHT_FEATURES].join()}`, ...switches],
});
