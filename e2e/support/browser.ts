import type {BrowserContext} from "playwright-core";
import {onTestFinished} from "vitest";
import {INTERFACE_FOLDER, launchChromiumFor} from "#scripts/web-app.ts";
import type {ServiceOptions, StandInService} from "#standins/service/service.ts";
import {startService} from "./service.ts";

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
  const {browser: chrome, newContext} = await launchChromiumFor(service);
  const errors: Error[] = [];
  onTestFinished(async () => {
    await chrome.close();
    if (errors.length) throw new AggregateError(errors, "A page failed.");
  });
  return async token => {
    const browser = await newContext(token);
    browser.on("weberror", error => errors.push(error.error()));
    return browser;
  };
}
