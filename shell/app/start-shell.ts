import {join} from "node:path";
import {openAccount} from "../account/account.ts";
import {registerAccountHandlers} from "../account/account-handlers.ts";
import {PROFILE_LOCKED_EXIT_CODE} from "../account/account-window-children.ts";
import {registerAccountWindowIPC} from "../account/account-window-handlers.ts";
import {resolveAccountWindowProfile} from "../account/account-window-profile.ts";
import {createAccountWindows} from "../account/account-windows.ts";
import {createDevelopmentAccountClient} from "../account/development-account-client.ts";
import {createLinkDelivery} from "../account/link-delivery.ts";
import {registerDeviceHandlers} from "../bridge/device-handlers.ts";
import {createTrusted, onlyTrusted} from "../bridge/sender-check.ts";
import {registerWindowHandlers} from "../bridge/window-handlers.ts";
import {configureDesktopIdentity, PRODUCT_NAME, readConfiguration} from "../configuration.ts";
import type {BrowserWindow, DesktopRuntime} from "../electron-types.ts";
import {isDeepLink} from "../links/deep-links.ts";
import {registerInvitationSharing} from "../links/invitation-sharing.ts";
import {enableErrorReports} from "../unexpected-errors.ts";
import {createUpdateActions} from "../updates/update-actions.ts";
import type {Updaters} from "../updates/updaters.ts";
import {createAppWindows} from "../windows/app-windows.ts";
import {registerInterfaceScheme} from "../windows/interface/interface-scheme.ts";
import {createWindowOptions} from "../windows/window-options.ts";
import {createWindowWiring} from "../windows/window-wiring.ts";
import {createDesktopWork} from "./desktop-work.ts";
import {startFeatures} from "./features/start-features.ts";
import {openShell} from "./open-shell.ts";
import {createQuit} from "./quit.ts";

export interface ShellOptions {
  /** Contains the configuration file and the preload script; the `interface` folder is its sibling. */
  readonly directory: string;
}

/**
 * The composition root. Runs before Electron is ready, and also in a second instance that only forwards its
 * arguments, so nothing here may open a window or modify the first instance's files. `openShell` does the
 * rest.
 */
export function startShell(runtime: DesktopRuntime, {directory}: ShellOptions): void {
  const {app, dialog, ipcMain, shell} = runtime;
  const environment = process.env;
  const configuration = readConfiguration(join(directory, "configuration.json"), environment);
  const {serverUrl, collaborationUrl, developmentUrl} = configuration;
  // Interface updates need a packaged application, and only developers run one against another service.
  if (!app.isPackaged || environment.KIVO_API_URL) enableErrorReports();
  registerInterfaceScheme(runtime.protocol);

  const profile = resolveAccountWindowProfile({app, environment});
  const userData = configureDesktopIdentity(app, profile.userDataDirectory);
  const account = openAccount({
    safeStorage: runtime.safeStorage,
    userData,
    serviceUrl: serverUrl,
    cleanup: () => work.stopDesktopWork(),
  });
  const {vault, magicLink} = account;

  const isFirstInstance = environment.KIVO_MULTIPLE_INSTANCES === "1" || app.requestSingleInstanceLock();
  if (!isFirstInstance) {
    if (profile.isChild) app.exit(PROFILE_LOCKED_EXIT_CODE);
    else app.quit();
  }

  const updaters: Updaters = {native: null, interface: null};
  const {windowOptions, windowUrl} = createWindowOptions({
    ...configuration,
    preload: join(directory, "preload.cjs"),
    isAccountWindowChild: profile.isChild,
    hasGithub: () => features.github !== undefined,
  });
  const windows = createAppWindows({
    createWindow: options => new runtime.BrowserWindow(options),
    screen: {
      getAllDisplays: () => runtime.screen.getAllDisplays(),
      getPrimaryDisplay: () => runtime.screen.getPrimaryDisplay(),
    },
    file: join(userData, "app-windows.json"),
    legacyFile: join(userData, "window-state.json"),
    windowOptions,
    urlFor: windowUrl,
    wire: (window, record) => wiring.wireWindow(window, record),
    stopWindowWork: page => work.stopWindowWork(page),
    requestQuit: () => app.quit(),
  });
  const wiring = createWindowWiring({
    windows,
    updaters,
    pinnedRoot: () => updates.pinnedRoot(),
    shell,
    dialog,
    catchUpTobble: () => void features.tobble.catchUpTobble(),
    developmentUrl,
  });
  const leadWindow = (): BrowserWindow | null => {
    const lead = windows.lead();
    return lead ? runtime.BrowserWindow.fromId(lead.window.id) : null;
  };

  const trusted = createTrusted({registry: windows, devUrl: developmentUrl});
  const bridge = onlyTrusted(ipcMain, trusted);
  const channels = {handlers: ipcMain, trusted};
  registerDeviceHandlers({
    ...channels,
    configuration: {platform: process.platform, serverUrl, collaborationUrl},
    clipboard: runtime.clipboard,
  });
  registerInvitationSharing({bridge, configuration, openExternal: url => shell.openExternal(url)});

  const features = startFeatures({
    runtime,
    profile,
    serviceUrl: serverUrl,
    channels,
    getOwner: account.transition.getOwner,
    broadcast: windows.broadcast,
    getWindow: page => runtime.BrowserWindow.fromWebContents(page) ?? leadWindow(),
    isStopping: (): boolean => quit.isRequested() || account.transition.hasPending(),
  });

  const accountWindows = createAccountWindows({
    app,
    profile,
    environment,
    quit: () => quit.request(),
    focusWindow: () => links.focusLead(),
    canIssueTestSession: () => vault.get() !== null,
    issueTestSession: createDevelopmentAccountClient({serviceUrl: serverUrl, getOwnerToken: vault.get})
      .issueSession,
    applyTestSession: session => account.applyTestSession(windows, session),
    getPendingMagicLink: magicLink.metadata,
    deliverMagicLink: url => links.acceptMagicLink(url),
    onState: state => {
      windows.broadcast("kivo:window:state-changed", state);
      const item = runtime.Menu.getApplicationMenu()?.getMenuItemById("account-window-development");
      if (item) item.checked = state.developmentMode;
    },
  });
  registerAccountWindowIPC(ipcMain, trusted, accountWindows);
  registerAccountHandlers({
    bridge,
    windows,
    account,
    onAccountChanged() {
      // Resumes the Git credentials, the refreshes and the agents' access to Knowledge, which a sign-out has stopped.
      if (vault.get()) void features.tobble.catchUpTobble().then(features.tobble.sync.retrySignIn);
      accountWindows.refreshOwnerState();
    },
  });

  const links = createLinkDelivery({
    startArguments: process.argv,
    isReady: () => app.isReady(),
    windows,
    restoreWindows: wiring.createWindow,
    inviteVault: account.inviteVault,
    magicLink,
    routeMagicLink: accountWindows.routeMagicLink,
  });
  registerWindowHandlers({...channels, windows, links});

  const work = createDesktopWork({features, accountWindows, updaters});
  const quit = createQuit({
    app,
    dialog,
    isAccountWindowChild: profile.isChild,
    windows,
    accountWindows,
    features,
    stopAccountWork: work.stopAccountWork,
    restoreWindows: wiring.createWindow,
    openLinks,
  });
  const updates = createUpdateActions({
    updaters,
    windows,
    accountWindows,
    isAccountWindowChild: profile.isChild,
    work,
    quit,
  });

  function openLinks(startArguments: readonly string[]): void {
    for (const argument of startArguments) links.deliverUrl(argument);
    links.focusLead();
  }
  app.on("open-url", (event, url) => {
    event.preventDefault();
    if (!quit.restart([url])) links.deliverUrl(url);
  });
  app.on("second-instance", (_event, startArguments) => {
    const startLinks = startArguments.filter(isDeepLink);
    if (!quit.restart(startLinks)) openLinks(startLinks);
  });
  app.on("before-quit", quit.beforeQuit);
  app.on("will-quit", () => {
    work.shutdown();
    quit.willQuit();
  });
  app.on("window-all-closed", () => {
    // macOS applications keep running without windows.
    if (profile.isChild || process.platform !== "darwin") app.quit();
  });

  if (!isFirstInstance) return;
  app
    .whenReady()
    .then(() =>
      openShell({
        runtime,
        directory,
        configuration,
        profile,
        trusted,
        windows,
        wiring,
        leadWindow,
        links,
        accountWindows,
        features,
        updaters,
        updates,
        quit,
      }),
    )
    .catch(error => console.error(`${PRODUCT_NAME} could not open its windows.`, error));
}
