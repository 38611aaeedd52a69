import {onlyTrusted} from "#shell/bridge/sender-check.ts";
import type {DiscoveryService} from "#shell/local-projects/project-discovery.ts";
import type {ConnectedFolder} from "../desktop-services.ts";
import {type FeatureContext, inUserData} from "./context.ts";
import type {ProjectMemory} from "./project-memory.ts";
import {createTobbleWiring} from "./tobble-wiring.ts";

interface TobbleDependencies {
  readonly discovery: DiscoveryService;
  readonly memory: Pick<ProjectMemory, "register"> | undefined;
  readonly github:
    | {
        beforeConnect(task: ConnectedFolder & {readonly signal: AbortSignal}): Promise<unknown>;
        resumeCredentials(): Promise<unknown>;
      }
    | undefined;
}

/** Wires up the Tobble CLI: its launcher, the background refresh and, in the primary process, Connect. */
export function startTobble(context: FeatureContext, {discovery, memory, github}: TobbleDependencies) {
  const {
    services: {tobble},
    runtime,
    channels,
    profile,
    broadcast,
    isStopping,
  } = context;
  const {handle} = onlyTrusted(channels.handlers, channels.trusted);
  if (!tobble) {
    handle("kivo:tobble:get", () => ({repos: {}}));
    return undefined;
  }

  const registryFile = inUserData(context, "connected-repos.json");
  const wiring = createTobbleWiring({
    services: tobble,
    app: runtime.app,
    isPrimary: !profile.isChild,
    registryFile,
    isStopping,
    github,
    memory,
    catchUpSync: (): unknown => sync.catchUp(),
  });
  const sync = tobble.createTobbleSyncService({
    file: registryFile,
    getRunner: () => wiring.tobbleRunner(),
    isOnline: () => runtime.net.isOnline(),
    onState: state => broadcast("kivo:tobble:state", state),
  });
  handle("kivo:tobble:get", () => sync.getState());

  const registerFolder = (folder: ConnectedFolder) => {
    memory?.register(folder).catch(() => {
      // The next catch-up retries.
    });
    return sync.add(folder);
  };
  const connect = profile.isChild
    ? undefined
    : tobble.registerTobbleConnect({
        ...channels,
        discovery,
        getRunner: () => wiring.tobbleRunner({install: true}),
        beforeConnect: async task => github?.beforeConnect(task),
        onConnected: registerFolder,
        onRegister: registerFolder,
      });
  return {...wiring, sync, connect};
}
