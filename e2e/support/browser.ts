import type {Browser, BrowserContext} from "playwright-core";
import {onTestFinished} from "vitest";
import {INTERFACE_FOLDER, launchChromiumFor, newProfile} from "#scripts/web-app.ts";
import type {ServiceOptions, StandInService} from "#standins/service/service.ts";
import {startService} from "./service.ts";

/** Starts a service that also serves the built renderer. */
export function startWebService(options: ServiceOptions = {}): Promise<StandInService> {
  return startService({interfaceFolder: INTERFACE_FOLDER, ...options});
}

/** Shared by all tests of a worker process. Playwright closes it when that process exits. */
let chromium: Promise<Browser> | undefined;

/**
 * Returns a factory for isolated browser contexts, signed in if given a token. They close when the test ends, and
 * an uncaught error in any of their pages fails it.
 */
export async function launchBrowsers(
  service: StandInService,
): Promise<(token?: string) => Promise<BrowserContext>> {
  chromium ??= launchChromiumFor(service);
  const browser = await chromium;
  const contexts: BrowserContext[] = [];
  const errors: Error[] = [];
  onTestFinished(async () => {
    await Promise.all(contexts.map(context => context.close()));
    if (errors.length) throw new AggregateError(errors, "A page failed.");
  });
  return async token => {
    const context = await newProfile(browser, service, token);
    contexts.push(context);
    context.on("weberror", error => errors.push(error.error()));
    return context;
  };
}
