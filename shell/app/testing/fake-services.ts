import type {ConnectedFolder, DesktopServices, LauncherInstall, StoppableWork} from "../desktop-services.ts";

/**
 * Areas for tests. They note in `log` what they are asked to start and stop; a name in `failing` makes that step
 * fail.
 */
export function createFakeServices() {
  const log: string[] = [];
  const failing = new Set<string>();
  const folders: ConnectedFolder[] = [];
  const launcher: {current: LauncherInstall | null} = {current: null};

  const step = (name: string) => {
    log.push(name);
    if (failing.has(name)) throw new Error(`${name} failed`);
  };
  const note = (name: string) => async () => step(name);
  const stoppable = (name: string): StoppableWork => ({
    invalidate: note(`${name} invalidate`),
    invalidateSender: note(`${name} invalidateSender`),
    shutdown: note(`${name} shutdown`),
  });
  const absent = async () => {
    throw new Error("Not part of these tests.");
  };

  const services: DesktopServices = {
    localProjects: {
      registerProjectDiscovery: () => ({
        discover: absent,
        chooseFolder: absent,
        preview: absent,
        readSelection: absent,
        getCheckout: absent,
        previewGit: absent,
        exportGit: absent,
        fullImport: {shutdown: () => step("copies shutdown")},
      }),
      createProjectHistoryReader: () => ({read: absent}),
      registerProjectHistory: () => {},
      registerProjectHistoryArchive: () => ({
        invalidate: page => step(page ? "archive invalidate one" : "archive invalidate"),
      }),
    },
    tobble: {
      createTobbleSyncService: () => ({
        getState: () => ({repos: {}}),
        start: () => step("refresh start"),
        stop: () => step("refresh stop"),
        add: async () => ({ok: true}),
        catchUp: () => step("refresh catchUp"),
      }),
      readRegistry: async () => folders,
      installLauncher: async ({mode}) => {
        step(`launcher ${mode}`);
        launcher.current = {status: "installed", launcher: "/bin/tobble", links: [], warning: null};
        return launcher.current;
      },
      launcherReady: install => install?.status === "installed",
      runnerFor: ({install}) => ({file: install?.launcher ?? "/application", args: [], env: {}}),
      registerTobbleConnect: () => stoppable("connect"),
    },
    github: {
      createTobbleGithubClient: () => ({}),
      createTobbleGithubDesktop: () => ({
        ...stoppable("github"),
        client: {},
        repository: {},
        onPrepared: absent,
        beforeCreate: absent,
        beforeConnect: absent,
        resumeCredentials: note("github resumeCredentials"),
      }),
      registerTobbleGithub: () => stoppable("github handlers"),
    },
    projectMemory: {
      createProjectMemoryBroker: () => {
        step("memory start");
        return {
          register: async ({path}) => step(`memory register ${path}`),
          invalidate: note("memory invalidate"),
          close: note("memory close"),
        };
      },
    },
    dictation: {
      registerDictation: () => ({
        cancelAll: note("dictation cancelAll"),
        cancelSender: note("dictation cancelSender"),
      }),
    },
    localFiles: {
      createLocalFileSharing: () => ({
        get: absent,
        set: absent,
        invalidate: () => step("files invalidate"),
        release: ({threadId}) => step(`files release ${threadId}`),
      }),
    },
  };
  return {
    services,
    failing,
    folders,
    /** What happened since this was last asked. */
    taken: () => log.splice(0),
  };
}
