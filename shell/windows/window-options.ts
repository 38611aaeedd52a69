import {PRODUCT_NAME} from "../configuration.ts";
import type {BrowserWindowConstructorOptions} from "../electron-types.ts";
import {INTERFACE_ORIGIN} from "./interface/interface-scheme.ts";
import type {UrlFor} from "./prepare/reloads.ts";

export interface WindowOptionsOptions {
  readonly serverUrl: string;
  readonly collaborationUrl: string;
  readonly developmentUrl: string | null;
  /** Path of the preload script. */
  readonly preload: string;
  readonly isAccountWindowChild: boolean;
  /** Whether the GitHub feature is running; evaluated for each new window. */
  readonly hasGithub: () => boolean;
}

/** The `BrowserWindow` options and URL of every window. */
export function createWindowOptions({
  serverUrl,
  collaborationUrl,
  developmentUrl,
  preload,
  isAccountWindowChild,
  hasGithub,
}: WindowOptionsOptions) {
  return {
    windowOptions: (): BrowserWindowConstructorOptions => ({
      show: false,
      title: PRODUCT_NAME,
      backgroundColor: "#ffffff",
      titleBarStyle: "hiddenInset",
      trafficLightPosition: {x: 20, y: 20},
      autoHideMenuBar: true,
      webPreferences: {
        preload,
        contextIsolation: true,
        nodeIntegration: false,
        sandbox: true,
        webSecurity: true,
        spellcheck: true,
        // A project's preview must not take the keyboard focus while the user types elsewhere.
        enableBlinkFeatures: "BlockingFocusWithoutUserActivation",
        additionalArguments: [
          `--kivo-server=${serverUrl}`,
          `--kivo-collaboration=${collaborationUrl}`,
          isAccountWindowChild ? "--kivo-account-child=1" : "--kivo-tobble=1",
          ...(hasGithub() ? ["--kivo-tobble-github=1"] : []),
        ],
      },
    }),

    /** Project ids are already validated and need no escaping. */
    windowUrl: ((projectId, {lobby} = {lobby: false}) => {
      const base = developmentUrl ?? `${INTERFACE_ORIGIN}/index.html`;
      const query = projectId ? `project=${projectId}` : lobby ? "lobby=1" : "";
      if (!query) return base;
      return `${base}${base.includes("?") ? "&" : "?"}${query}`;
    }) satisfies UrlFor,
  };
}
