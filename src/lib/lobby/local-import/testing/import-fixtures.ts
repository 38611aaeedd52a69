/*
 * Supplies sample folders, discovery results and GitHub statuses for import tests. A checkout from
 * testCheckout can be passed to discovery, which puts all it receives into one project.
 */
import type {DiscoveredCheckout, DiscoveryResult} from "#shared/bridge/local-projects.ts";

export const FOLDER = "/work/tidepool";

/**
 * Overrides are spread last, so they win over the defaults, even when a value is explicitly
 * undefined.
 */
export function testCheckout(overrides: Partial<DiscoveredCheckout> = {}): DiscoveredCheckout {
  return {
    id: "checkout-1",
    path: FOLDER,
    branch: "main",
    available: true,
    sources: ["codex"],
    lastUsedAt: null,
    remote: "other",
    tobbleProject: null,
    ...overrides,
  };
}

export function discovery(...checkouts: DiscoveredCheckout[]): DiscoveryResult {
  // The project id is fixed, so folderRows would merge two of these results and keep only the
  // later one's checkouts.
  return {
    projects: [{id: "project-1", name: "tidepool", rootPath: FOLDER, sources: [], checkouts}],
    sources: [],
    scannedAt: 0,
  };
}

export const TRANSCRIPT_CAPABILITY = {
  version: 2,
  maxBodyBytes: 100_000,
  maxRecordsPerRequest: 5,
  tailMessages: 40,
  pageMessages: 50,
  mapperVersion: 1,
  gzip: true,
} as const;

export const REPOSITORY = {id: 7, owner: "ada", name: "tidepool"};

export const UNLINKED_STATUS = {
  available: true,
  linked: false,
  repository: null,
  main: null,
  checkedAt: null,
  participants: [],
  conversion: {state: "none", branch: null, commit: null},
  capabilities: {sync: true, participants: true, convert: true},
} as const;

/**
 * Builds on the unlinked status, so main and checkedAt stay null and participants stays empty
 * despite the link.
 */
export const CONVERTED_STATUS = {
  ...UNLINKED_STATUS,
  linked: true,
  repository: REPOSITORY,
  conversion: {state: "complete", branch: "refs/heads/tobble/imported-work", commit: "a".repeat(40)},
} as const;
