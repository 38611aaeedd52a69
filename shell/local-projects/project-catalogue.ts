import {randomUUID} from "node:crypto";
import {basename} from "node:path";
import type {DiscoveredCheckout, DiscoveredProject, ProjectSource} from "#shared/bridge/local-projects.ts";
import type {CheckoutIdentity} from "./checkout-identity.ts";
import type {RegistryCandidate} from "./local-registries.ts";

export interface CheckoutRecord {
  readonly checkout: DiscoveredCheckout;
  readonly name: string;
  readonly git: boolean;
}

interface ListedCheckout extends Omit<DiscoveredCheckout, "sources" | "lastUsedAt"> {
  readonly sources: ProjectSource[];
  lastUsedAt: number | null;
}

interface ListedProject extends Omit<DiscoveredProject, "sources" | "checkouts"> {
  readonly sources: ProjectSource[];
  readonly checkouts: ListedCheckout[];
}

/** An identified folder, with the reason it is hidden, if any. */
export interface FoundFolder {
  readonly identity: CheckoutIdentity;
  readonly privateReason: string | null;
}

export interface ProjectCatalogue {
  /** Starts a new listing. Folders that are added again keep their checkout ids. */
  clear(): void;
  /** Adds a folder under its repository and returns that project. */
  add(folder: FoundFolder, candidate: Omit<RegistryCandidate, "path">): DiscoveredProject;
  checkout(id: string): CheckoutRecord | undefined;
  /** Drops the ids of folders that are no longer listed. */
  pruneUnlisted(): void;
  /** Most recently used first. */
  projects(): readonly DiscoveredProject[];
}

export function createProjectCatalogue(): ProjectCatalogue {
  const projects = new Map<string, ListedProject>();
  const checkouts = new Map<string, CheckoutRecord>();
  /** Checkout ids by path. */
  const ids = new Map<string, string>();

  const projectOf = ({group, rootPath}: CheckoutIdentity): ListedProject => {
    const known = projects.get(group);
    if (known) return known;
    const project = {
      id: randomUUID(),
      name: basename(rootPath) || rootPath,
      rootPath,
      sources: [],
      checkouts: [],
    };
    projects.set(group, project);
    return project;
  };

  const checkoutOf = (project: ListedProject, {identity, privateReason}: FoundFolder): ListedCheckout => {
    const {path, branch, available, remote, tobbleProject, git} = identity;
    const known = project.checkouts.find(checkout => checkout.path === path);
    if (known) return known;
    const id = ids.get(path) ?? randomUUID();
    ids.set(path, id);
    const checkout: ListedCheckout = {
      id,
      path,
      branch,
      available: available && privateReason === null,
      ...(privateReason === null ? {} : {unavailableReason: privateReason}),
      sources: [],
      lastUsedAt: null,
      remote,
      tobbleProject,
    };
    project.checkouts.push(checkout);
    checkouts.set(id, {checkout, name: project.name, git});
    return checkout;
  };

  return {
    clear() {
      projects.clear();
      checkouts.clear();
    },
    add(folder, {source, lastUsedAt}) {
      const project = projectOf(folder.identity);
      const checkout = checkoutOf(project, folder);
      for (const {sources} of [project, checkout]) if (!sources.includes(source)) sources.push(source);
      if (lastUsedAt) checkout.lastUsedAt = Math.max(checkout.lastUsedAt ?? 0, lastUsedAt);
      return project;
    },
    checkout: id => checkouts.get(id),
    pruneUnlisted() {
      for (const [path, id] of ids) if (!checkouts.has(id)) ids.delete(path);
    },
    projects() {
      const lastUse = ({checkouts}: ListedProject) =>
        Math.max(...checkouts.map(({lastUsedAt}) => lastUsedAt ?? 0));
      return [...projects.values()].sort((a, b) => lastUse(b) - lastUse(a) || a.name.localeCompare(b.name));
    },
  };
}
