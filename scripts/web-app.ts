import {join} from "node:path";
import {type Browser, type BrowserContext, type BrowserContextOptions, chromium} from "playwright-core";
import type {StandInService} from "#standins/service/service.ts";
import {launchOptions, WAIT_TIMEOUT_MS} from "../standins/chromium.ts";

/** The built renderer, for the stand-in service's `interfaceFolder` option. */
export const INTERFACE_FOLDER = join(import.meta.dirname, "../dist/interface");

/** Launches a Chromium that trusts the service's certificate, which all services of one checkout share. */
export const launchChromiumFor = (service: StandInService): Promise<Browser> =>
  chromium.launch(launchOptions(`--ignore-certificate-errors-spki-list=${service.certificate().spkiDigest}`));

/** An isolated profile for the service's origin, signed in if given a token. */
export async function newProfile(
  browser: Browser,
  service: StandInService,
  token?: string,
  options: BrowserContextOptions = {},
): Promise<BrowserContext> {
  const origin = service.address();
  const localStorage = token ? [{name: "lumora:v2:account-token", value: token}] : [];
  const storageState = {cookies: [], origins: [{origin, localStorage}]};
  const context = await browser.newContext({baseURL: origin, storageState, ...options});
  context.setDefaultTimeout(WAIT_TIMEOUT_MS);
  return context;
}
