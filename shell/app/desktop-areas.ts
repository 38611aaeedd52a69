import {homedir} from "node:os";
import {join} from "node:path";
import type {DesktopAccountTransition} from "../account/account-transition.ts";
import type {AccountWindowProfile} from "../account/account-window-profile.ts";
import type {BridgeHandlers, Broadcast, TrustedSender} from "../bridge/channels.ts";
import type {
  App,
  BrowserWindow,
  Dialog,
  Net,
  PowerSaveBlocker,
  Shell,
  WebContents,
} from "../electron-types.ts";
import type {
  ConnectedFolder,
  DesktopServices,
  DictationServices,
  GithubDesktop,
  LocalFileSharing,
  LocalProjectServices,
  StoppableWork,
  TobbleSyncService,
} from "./desktop-services.ts";
import {createProjectMemory, type ProjectMemory} from "./project-memory.ts";
import {createTobbleWiring, type TobbleWiring} from "./tobble-wiring.ts";

/** The areas that run in this process. */
export interface DesktopAreas {
  discovery?: ReturnType<LocalProjectServices["registerProjectDiscovery"]>;
  archive?: ReturnType<LocalProjectServices["registerProjectHistoryArchive"]>;
  tobble?: TobbleWiring;
  tobbleSync?: TobbleSyncService;
  connect?: StoppableWork;
  memory?: ProjectMemory;
  github?: {readonly desktop: GithubDesktop; readonly handlers: StoppableWork};
  dictation?: ReturnType<DictationServices["registerDictation"]>;
  localFiles?: LocalFileSharing;
}

export interface DesktopAreasOptions {
  readonly services: DesktopServices;
  readonly runtime: {
    readonly app: Pick<App, "isPackaged" | "getAppPath" | "getVersion">;
    readonly dialog: Pick<Dialog, "showOpenDialog">;
    readonly net: Pick<Net, "isOnline">;
    readonly powerSaveBlocker: Pick<PowerSaveBlocker, "start" | "stop">;
    readonly shell: Pick<Shell, "openExternal" | "showItemInFolder">;
  };
  readonly profile: AccountWindowProfile;
  readonly serviceUrl: string;
  readonly handlers: BridgeHandlers;
  readonly trusted: TrustedSender;
  readonly transition: Pick<DesktopAccountTransition, "getOwner" | "hasPending">;
  readonly broadcast: Broadcast;
  /** The window of a page, else the one that leads. */
  readonly getWindow: (page: WebContents) => BrowserWindow | null;
  readonly isQuitRequested: () => boolean;
}

/** Starts the areas that are there, each with what the shell lends it. */
export function startDesktopAreas({
  services: {localProjects, tobble, projectMemory, github, dictation, localFiles},
  runtime: {app, dialog, net, powerSaveBlocker, shell},
  profile,
  serviceUrl,
  handlers,
  trusted,
  transition: {getOwner, hasPending},
  broadcast,
  getWindow,
  isQuitRequested,
}: DesktopAreasOptions): DesktopAreas {
  const areas: DesktopAreas = {};
  const channels = {handlers, trusted};
  const inUserData = (name: string) => join(profile.userDataDirectory, name);
  const inHome = (name: string) => join(homedir(), ".lumora", name);

  if (localProjects) {
    const discovery = localProjects.registerProjectDiscovery({
      ...channels,
      dialog,
      shell,
      getWindow,
      chosenFoldersFile: inUserData("chosen-project-folders.json"),
      fullImport: {
        serviceUrl,
        getOwner,
        directory: inUserData("project-uploads"),
        appVersion: app.getVersion(),
        beforeCreate: async upload => areas.github?.desktop.beforeCreate(upload),
        broadcast,
        keepAwake: {
          start: () => powerSaveBlocker.start("prevent-app-suspension"),
          stop: id => powerSaveBlocker.stop(id),
        },
      },
    });
    const reader = localProjects.createProjectHistoryReader(discovery);
    localProjects.registerProjectHistory({...channels, reader});
    areas.archive = localProjects.registerProjectHistoryArchive({...channels, discovery, getOwner});
    areas.discovery = discovery;
  }

  if (tobble) {
    const registryFile = inUserData("connected-repos.json");
    const wiring = createTobbleWiring({
      services: tobble,
      areas,
      app,
      isPrimary: !profile.isChild,
      registryFile,
      isLeaving: () => isQuitRequested() || hasPending(),
    });
    areas.tobble = wiring;
    areas.tobbleSync = tobble.createTobbleSyncService({
      file: registryFile,
      getRunner: () => wiring.tobbleRunner(),
      isOnline: () => net.isOnline(),
      onState: state => broadcast("kivo:tobble:state", state),
    });
  }

  // Both speak for the account from outside the windows, which only an encrypted service makes safe.
  if (!profile.isChild && serviceUrl.startsWith("https://")) {
    if (projectMemory)
      areas.memory = createProjectMemory(() =>
        projectMemory.createProjectMemoryBroker({
          serviceUrl,
          controlRoot: inHome("memory"),
          getOwnerToken: getOwner,
        }),
      );
    if (github && areas.discovery) {
      const desktop = github.createTobbleGithubDesktop({
        serviceUrl,
        client: github.createTobbleGithubClient({
          serviceUrl,
          getOwnerToken: getOwner,
          openExternal: url => shell.openExternal(url),
        }),
        controlRoot: inUserData("github-preparation"),
        brokerRoot: inHome("git-brokers"),
      });
      const {client, repository} = desktop;
      const connections = {client, repository, onPrepared: desktop.onPrepared};
      const answers = github.registerTobbleGithub({...channels, discovery: areas.discovery, ...connections});
      areas.github = {desktop, handlers: answers};
    }
  }

  const {discovery, tobble: wiring, tobbleSync} = areas;
  if (!profile.isChild && tobble && discovery && wiring && tobbleSync) {
    const keepFresh = (folder: ConnectedFolder) => {
      areas.memory?.register(folder).catch(() => {
        // The next catch-up registers it again.
      });
      return tobbleSync.add(folder);
    };
    areas.connect = tobble.registerTobbleConnect({
      ...channels,
      discovery,
      getRunner: () => wiring.tobbleRunner({install: true}),
      beforeConnect: async task => areas.github?.desktop.beforeConnect(task),
      onConnected: keepFresh,
      onRegister: keepFresh,
    });
  }

  if (dictation) areas.dictation = dictation.registerDictation({...channels, getOwner});
  if (localFiles)
    areas.localFiles = localFiles.createLocalFileSharing({
      serviceUrl,
      getAccount: () => {
        const token = getOwner();
        return token ? {id: token, token} : null;
      },
      preferencesFile: inUserData("local-file-preferences.json"),
    });
  return areas;
}
