import {createReadStream} from "node:fs";
import {stat} from "node:fs/promises";
import type {IncomingMessage, ServerResponse} from "node:http";
import {extname, join, normalize} from "node:path";
import {pipeline} from "node:stream/promises";

const TYPES: Readonly<Record<string, string>> = {
  ".css": "text/css; charset=utf-8",
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".webp": "image/webp",
  ".woff2": "font/woff2",
};

/**
 * Mirrors the desktop content security policy, so that nothing works only in a browser. `form-action` is missing: the
 * interface must not depend on who serves it to keep a preview's forms from being sent.
 */
const POLICY = [
  "default-src 'self'",
  "script-src 'self' 'unsafe-inline'",
  "style-src 'self' 'unsafe-inline'",
  "font-src 'self' data:",
  "img-src 'self' data: blob:",
  "frame-src 'self' blob: data:",
  "object-src 'none'",
  "base-uri 'none'",
].join("; ");

/** Serves the built renderer, falling back to index.html for navigations such as e-mailed links. */
export function createPageServer(folder: string | undefined, address: () => string) {
  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const path = pathOf(request.url ?? "/");
    const named = folder && path !== undefined ? await readableFile(join(folder, path)) : undefined;
    const isNavigation = path === "/" || request.headers.accept?.includes("text/html");
    const found =
      named ?? (folder && isNavigation ? await readableFile(join(folder, "index.html")) : undefined);
    if (!found || (request.method !== "GET" && request.method !== "HEAD")) {
      response.writeHead(404, {"Content-Type": "text/plain"}).end("There is no such page.");
      return;
    }
    response.writeHead(200, {
      "Content-Type": TYPES[extname(found.file)] ?? "application/octet-stream",
      "Content-Length": found.size,
      "Cache-Control": "no-cache",
      "Content-Security-Policy": `${POLICY}; connect-src 'self' ${address().replace(/^http/, "ws")}`,
    });
    if (request.method === "HEAD") response.end();
    else await pipeline(createReadStream(found.file), response);
  };
}

async function readableFile(file: string): Promise<{file: string; size: number} | undefined> {
  const status = await stat(file).catch(() => undefined);
  return status?.isFile() ? {file, size: status.size} : undefined;
}

/** Decodes and normalizes the path to prevent traversal. Returns undefined if it is malformed. */
function pathOf(url: string): string | undefined {
  try {
    const path = decodeURIComponent(new URL(url, "https://localhost").pathname);
    return path.includes("\0") ? undefined : normalize(path);
  } catch {
    return undefined;
  }
}
