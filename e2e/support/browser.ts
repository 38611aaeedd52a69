import {join} from "node:path";
import {type BrowserContext, chromium} from "playwright-core";
import {onTestFinished} from "vitest";
import {findChromium} from "#scripts/chromium.ts";
import type {ServiceOptions, StandInService} from "#standins/service/service.ts";
import {startService} from "./service.ts";

export const INTERFACE_FOLDER = join(import.meta.dirname, "../../dist/interface");

/** Starts a service that also serves the built renderer. */
export function startWebService(options: ServiceOptions = {}): Promise<StandInService> {
  return startService({interfaceFolder: INTERFACE_FOLDER, ...options});
}

/**
 * Returns a factory for isolated browser contexts, signed in if given a token. An uncaught error in any page
 * fails the test.
 */
export async function launchBrowsers(
  service: StandInService,
): Promise<(token?: string) => Promise<BrowserContext>> {
  const chrome = await chromium.launch({
    executablePath: findChromium(),
    args: [`--ignore-certificate-errors-spki-list=${service.certificate().spkiDigest}`],
  });
  const errors: Error[] = [];
  onTestFinished(async () => {
    await chrome.close();
    if (errors.length) throw new AggregateError(errors, "A page failed.");
  });
  const origin = service.address();
  return async token => {
    const localStorage = token ? [{name: "lumora:v2:account-token", value: token}] : [];
    const browser = await chrome.newContext({
      baseURL: origin,
      storageState: {cookies: [], origins: [{origin, localStorage}]},
    });
    browser.on("weberror", error => errors.push(error.error()));
    return browser;
  };
}
