import {join} from "node:path";
import {type BrowserContextOptions, chromium} from "playwright-core";
import type {StandInService} from "#standins/service/service.ts";
import {launchOptions, WAIT_TIMEOUT_MS} from "./chromium.ts";

/** The built renderer, for the stand-in service's `interfaceFolder` option. */
export const INTERFACE_FOLDER = join(import.meta.dirname, "../dist/interface");

/** Launches a Chromium that trusts the service's certificate. */
export async function launchChromiumFor(service: StandInService) {
  const browser = await chromium.launch(
    launchOptions(`--ignore-certificate-errors-spki-list=${service.certificate().spkiDigest}`),
  );
  const origin = service.address();
  return {
    browser,
    /** An isolated profile, signed in if given a token. */
    async newContext(token?: string, options: BrowserContextOptions = {}) {
      const localStorage = token ? [{name: "lumora:v2:account-token", value: token}] : [];
      const storageState = {cookies: [], origins: [{origin, localStorage}]};
      const context = await browser.newContext({baseURL: origin, storageState, ...options});
      context.setDefaultTimeout(WAIT_TIMEOUT_MS);
      return context;
    },
  };
}
