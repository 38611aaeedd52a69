import {bridge} from "../bridge.ts";

const DEVELOPMENT_SERVICE = "http://localhost:3001";
const DEVELOPMENT_COLLABORATION = "ws://localhost:1234";

export interface ServiceUrls {
  /** The service's base URL, without a trailing slash. */
  readonly serverUrl: string;
  readonly collaborationUrl: string;
}

function urlsOfPage(address: string): ServiceUrls {
  const page = URL.parse(address);
  if (page?.protocol !== "https:" && page?.protocol !== "http:")
    return {serverUrl: DEVELOPMENT_SERVICE, collaborationUrl: DEVELOPMENT_COLLABORATION};
  const socketProtocol = page.protocol === "https:" ? "wss:" : "ws:";
  return {serverUrl: page.origin, collaborationUrl: `${socketProtocol}//${page.host}/collaboration`};
}

/** Precedence: the shell's configuration, then the build's, then the page's origin. */
export function resolveServiceUrls(
  pageAddress: string,
  shell: Partial<ServiceUrls> | undefined,
  buildServerUrl = "",
  buildCollaborationUrl = "",
): ServiceUrls {
  const ofPage = urlsOfPage(pageAddress);
  return {
    serverUrl: (shell?.serverUrl || buildServerUrl || ofPage.serverUrl).replace(/\/$/, ""),
    collaborationUrl: shell?.collaborationUrl || buildCollaborationUrl || ofPage.collaborationUrl,
  };
}

export const {serverUrl, collaborationUrl} = resolveServiceUrls(
  globalThis.location?.href ?? "",
  bridge(),
  import.meta.env?.VITE_SERVICE_URL,
  import.meta.env?.VITE_COLLABORATION_URL,
);

/** Without TLS the service is on this computer, and its links are useless to anyone else. */
export const isLocalDevelopmentServer = URL.parse(serverUrl)?.protocol !== "https:";

/** The repository protocol version sent on both of a project's sockets. */
export const REPOSITORY_VERSION = 2;

export function withRepositoryVersion(address: string): string {
  const url = new URL(address);
  url.searchParams.set("repositoryVersion", String(REPOSITORY_VERSION));
  return url.href;
}

/** False unless both are absolute URLs. */
export function sameOrigin(a: string, b: string): boolean {
  const [first, second] = [URL.parse(a), URL.parse(b)];
  return first !== null && second !== null && first.origin === second.origin;
}
