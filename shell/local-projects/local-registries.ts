import type {ProjectSource} from "#shared/bridge/local-projects.ts";
import {validAbsolute} from "#shared/files/plain-files.ts";
import {fieldOf, isNonArrayObject} from "#shared/service/fields.ts";

/** A folder from a tool's registry or from the user's choices. */
export interface RegistryCandidate {
  readonly path: string;
  readonly source: ProjectSource;
  /** Milliseconds since the epoch. */
  readonly lastUsedAt: number | null;
}

export interface RegistryCandidates {
  readonly candidates: readonly RegistryCandidate[];
  /** Whether the registry's format was recognised. */
  readonly supported: boolean;
}

/** Extracts folders from Codex's registry: projects first, then the legacy format's roots. */
export function codexCandidates(data: unknown): RegistryCandidates {
  const projects = fieldOf(data, "local-projects");
  const savedRoots = fieldOf(data, "electron-saved-workspace-roots");
  const candidates: RegistryCandidate[] = [];
  const add = (paths: unknown, updatedAt?: unknown) => {
    if (!Array.isArray(paths)) return;
    const lastUsedAt = typeof updatedAt === "number" && Number.isFinite(updatedAt) ? updatedAt : null;
    for (const path of paths) if (validAbsolute(path)) candidates.push({path, source: "codex", lastUsedAt});
  };
  const hasProjects = typeof projects === "object" && projects !== null;
  if (hasProjects)
    for (const project of Object.values(projects))
      add(fieldOf(project, "rootPaths"), fieldOf(project, "updatedAt"));
  add(savedRoots);
  return {candidates, supported: hasProjects || Array.isArray(savedRoots)};
}

/** Extracts folders from Claude Code's registry, where they are the project keys. */
export function claudeCandidates(data: unknown): RegistryCandidates {
  const projects = fieldOf(data, "projects");
  if (!isNonArrayObject(projects)) return {candidates: [], supported: false};
  const paths = Object.keys(projects).filter(validAbsolute);
  return {
    candidates: paths.map(path => ({path, source: "claude-code", lastUsedAt: null})),
    supported: true,
  };
}
