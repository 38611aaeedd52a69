import {mkdirSync} from "node:fs";
import {join, resolve} from "node:path";
import type {App} from "./electron-types.ts";
import {packageFs} from "./files/app-package.ts";

/** The user-visible name. */
export const PRODUCT_NAME = "Lumora";

/** The macOS bundle identifier. The Tobble launcher uses it to find the app after a move. */
export const BUNDLE_ID = "example.lumora.studio";

/** Names the user-data folder and the OS keychain entry; changing it would lose both. */
export const STORAGE_NAME = "Orbelle";

/** `configuration.json`, which binds a build to its service. */
export interface ConfigurationFile {
  /** The service's HTTPS URL, without a path. */
  readonly serverUrl: string;
  /** The collaboration socket's WSS URL. */
  readonly collaborationUrl: string;
  /** The base URL of both update feeds, ending in "/". */
  readonly updateUrl: string;
  /** The keys that may sign interface updates; each key is a base64 DER SubjectPublicKeyInfo of Ed25519. */
  readonly rendererUpdateKeys?: readonly {readonly id: string; readonly publicKey: string}[];
  /** The origin used in invitation links when the service is not the public web site. */
  readonly publicWebOrigin?: {readonly service: string; readonly web: string};
}

export interface ShellConfiguration {
  readonly serverUrl: string;
  readonly collaborationUrl: string;
  readonly updateUrl: string;
  readonly rendererUpdateKeys: NonNullable<ConfigurationFile["rendererUpdateKeys"]>;
  readonly publicWebOrigin: ConfigurationFile["publicWebOrigin"];
  /** When set, windows load the interface from this development server. */
  readonly developmentUrl: string | null;
}

const LOOPBACK_HOSTS = new Set(["127.0.0.1", "localhost", "[::1]"]);

export const isLoopbackHost = (host: string) => LOOPBACK_HOSTS.has(host);

/** Validates a service URL: TLS unless on loopback, and no credentials, query or fragment. */
export function allowedServiceUrl(input: string, websocket = false): string {
  const message = "Service URL must use TLS (except loopback development) and contain no credentials";
  const url = URL.parse(input);
  const [secure, plain] = websocket ? ["wss:", "ws:"] : ["https:", "http:"];
  const encrypted = url?.protocol === secure || (url?.protocol === plain && isLoopbackHost(url.hostname));
  if (!url || !encrypted || url.username || url.password || /[?#]/.test(input)) throw new Error(message);
  return input.replace(/\/$/, "");
}

/** Reads the configuration file and applies the environment overrides used in development and tests. */
export function readConfiguration(file: string, environment: NodeJS.ProcessEnv): ShellConfiguration {
  const configuration: ConfigurationFile = JSON.parse(packageFs.readFileSync(file, "utf8"));
  return {
    serverUrl: allowedServiceUrl(environment.KIVO_API_URL || configuration.serverUrl),
    collaborationUrl: allowedServiceUrl(environment.KIVO_COLLAB_URL || configuration.collaborationUrl, true),
    updateUrl: configuration.updateUrl,
    rendererUpdateKeys: configuration.rendererUpdateKeys ?? [],
    publicWebOrigin: configuration.publicWebOrigin,
    developmentUrl: environment.KIVO_DEV_URL || null,
  };
}

/** Sets the application name and user-data folder. Must be called before Electron is ready. */
export function configureDesktopIdentity(
  app: Pick<App, "setName" | "getPath" | "setPath">,
  overrideDirectory?: string,
): string {
  app.setName(STORAGE_NAME);
  const directory = overrideDirectory
    ? resolve(overrideDirectory)
    : join(app.getPath("appData"), STORAGE_NAME);
  mkdirSync(directory, {recursive: true, mode: 0o700});
  app.setPath("userData", directory);
  app.setPath("sessionData", directory);
  return directory;
}
