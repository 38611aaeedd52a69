import {pathToFileURL} from "node:url";
import type {Net, Protocol} from "#shell/electron-types.ts";
import type {ActiveInterfaceRoot} from "./interface-files.ts";
import {resolveRendererPath} from "./interface-files.ts";

const SCHEME = "kivoapp";
const HOST = "app";

/** All windows load from this origin, so they share web storage. */
export const INTERFACE_ORIGIN = `${SCHEME}://${HOST}`;

/** Registers the interface's scheme as privileged. Must be called before Electron is ready. */
export function registerInterfaceScheme(protocol: Pick<Protocol, "registerSchemesAsPrivileged">): void {
  protocol.registerSchemesAsPrivileged([
    {scheme: SCHEME, privileges: {standard: true, secure: true, supportFetchAPI: true, corsEnabled: true}},
  ]);
}

export interface InterfaceSchemeOptions {
  readonly serverUrl: string;
  readonly collaborationUrl: string;
  /** The folder of the built-in interface. */
  readonly bundledRoot: string;
  readonly pinnedRoot: () => ActiveInterfaceRoot | null;
  readonly net: Pick<Net, "fetch">;
}

/** The renderer's Content-Security-Policy. */
export function contentPolicy(serverUrl: string, collaborationUrl: string): string {
  const {origin, protocol, host} = new URL(serverUrl);
  // An HTTP source does not allow WebSockets to the same host, and service events use one.
  const sockets = `${protocol === "https:" ? "wss" : "ws"}://${host}`;
  return [
    "default-src 'self'",
    "script-src 'self' 'unsafe-inline'",
    "style-src 'self' 'unsafe-inline'",
    "font-src 'self' data:",
    `connect-src 'self' ${origin} ${sockets} ${collaborationUrl}`,
    "img-src 'self' data: blob:",
    "frame-src 'self' blob: data:",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join("; ");
}

/** Registers the protocol handler that serves the interface's files. */
export function serveInterface(
  protocol: Pick<Protocol, "handle">,
  {serverUrl, collaborationUrl, bundledRoot, pinnedRoot, net}: InterfaceSchemeOptions,
): void {
  const policy = contentPolicy(serverUrl, collaborationUrl);
  protocol.handle(SCHEME, async request => {
    const {host, pathname} = new URL(request.url);
    if (host !== HOST) return new Response("Not found", {status: 404});
    const found = await resolveRendererPath({pathname, activeRenderer: pinnedRoot(), bundledRoot});
    if (found.status === 400) return new Response("Invalid path", {status: 400});
    if (found.status) return new Response("Not found", {status: 404});

    const file = await net.fetch(pathToFileURL(found.target).href);
    const headers = new Headers(file.headers);
    headers.set("X-Content-Type-Options", "nosniff");
    headers.set("Content-Security-Policy", policy);
    // All other file names are content-hashed.
    if (found.document) headers.set("Cache-Control", "no-store");
    return new Response(file.body, {status: file.status, headers});
  });
}
