import {join} from "node:path";
import {within} from "#shared/files/plain-files.ts";
import {packageFs} from "#shell/files/app-package.ts";

/** The downloaded interface update that windows load their files from. */
export interface ActiveInterfaceRoot {
  readonly version: string;
  readonly dir: string;
  readonly files: ReadonlySet<string>;
}

const {realpath, stat} = packageFs.promises;

const ENTRY_PAGE = "index.html";

export interface RendererPathOptions {
  /** The request's percent-encoded path. */
  readonly pathname: string;
  /** The active interface update, if any. */
  readonly activeRenderer: ActiveInterfaceRoot | null;
  readonly bundledRoot: string;
}

export type RendererPath =
  | {readonly status: 400 | 404}
  | {readonly status?: undefined; readonly target: string; readonly document: boolean};

/**
 * Resolves a request path to a file in the update if the update lists it, otherwise in the built-in
 * interface. The result always exists and is inside that root, even through symlinks.
 */
export async function resolveRendererPath({
  pathname,
  activeRenderer,
  bundledRoot,
}: RendererPathOptions): Promise<RendererPath> {
  const path = decodePath(pathname);
  if (path === undefined) return {status: 400};
  const folder = activeRenderer?.files.has(path) ? activeRenderer.dir : bundledRoot;
  try {
    const [root, target] = await Promise.all([realpath(folder), realpath(join(folder, path))]);
    if (!within(root, target) || !(await stat(target)).isFile()) return {status: 404};
    return {target, document: path.endsWith(".html")};
  } catch {
    return {status: 404};
  }
}

/** Decodes the path once and rejects anything that could still escape the root. */
function decodePath(pathname: string): string | undefined {
  if (pathname === "/") return ENTRY_PAGE;
  try {
    const names = pathname.slice(1).split("/").map(decodeURIComponent);
    const malformed = names.some(
      name => name === "" || name === "." || name === ".." || /[/\\\0]/.test(name),
    );
    return pathname.startsWith("/") && !malformed ? names.join("/") : undefined;
  } catch {
    return undefined;
  }
}
