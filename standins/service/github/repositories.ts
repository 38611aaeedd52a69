/*
 * Keeps an in-memory list of repositories, each backed by a bare repository in `githubFolder`, and
 * links them to projects one to one. Routes that name a repository find it by its address and
 * answer 404 unless the user is a collaborator. Once linked, a project's sync status is read from
 * the branches on disk. The returned methods offer the same operations without HTTP, along with
 * moves and removals.
 */
import {execFileSync} from "node:child_process";
import {randomInt} from "node:crypto";
import {join} from "node:path";
import {z} from "zod";
import type {User} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";
import {HttpError, type RequestContext} from "../http/router.ts";
import {rooms} from "../projects/rooms.ts";
import {syncStatus} from "../workspace/sync-status.ts";
import {githubAuthorization} from "./authorization.ts";

const INSTALLATION_ID = 4242;

export interface HostedRepository {
  readonly id: number;
  owner: string;
  name: string;
  private: boolean;
  readonly defaultBranch: string;
  /** The bare repository on disk. */
  readonly path: string;
  /** The ids of the users who have access on GitHub. */
  readonly collaborators: Set<string>;
  /** The linked project. */
  roomId: string | null;
}

/**
 * The lookahead rejects just `.` and `..`, so `.github` passes.
 */
const segment = z.string().regex(/^(?!\.\.?$)[A-Za-z0-9_.-]{1,100}$/);
const fullName = {owner: segment, name: segment};

/** GitHub's repositories, as real bare repositories, and their links to projects. */
export const githubRepositories = defineModule(core => {
  const {routes, settings} = core;
  const {connectedSession} = githubAuthorization(core);
  const projects = rooms(core);
  const all: HostedRepository[] = [];
  /** By former address. */
  const redirects = new Map<string, HostedRepository>();
  // By user and request id, so a repeated request returns the first repository instead of creating
  // another.
  const creations = new Map<string, {readonly name: string; readonly repository: HostedRepository}>();
  const reservations = new Map<string, HostedRepository>();

  // Lower case makes `Ada/Engine` and `ada/engine` the same address.
  const addressOf = ({owner, name}: {owner: string; name: string}) => `${owner}/${name}`.toLowerCase();
  const findPresent = (address: string) => all.find(known => addressOf(known) === address);

  /** Like GitHub, does not reveal whether a repository exists. */
  function accessible(user: User, repository: HostedRepository | undefined): HostedRepository {
    if (!repository?.collaborators.has(user.id)) throw new HttpError(404, "GitHub has no such repository.");
    return repository;
  }

  /** Creates an empty private repository, owned by the local part of the user's e-mail address. */
  function create(user: User, name: string): HostedRepository {
    const {githubFolder, githubDefaultBranch: defaultBranch = "main"} = settings;
    if (githubFolder === undefined) throw new Error("The service was started without githubFolder.");
    const owner = user.email.replace(/@.*/, "").replaceAll(/[^a-z0-9]+/g, "-");
    if (findPresent(addressOf({owner, name})))
      throw new HttpError(409, "A repository with this name exists already.");
    // Random, because the folder may hold the repositories of an earlier run.
    const id = randomInt(1, 2 ** 40);
    const path = join(githubFolder, `${id}.git`);
    // Throws if Git fails, before the repository is listed. The empty template keeps the machine's
    // hooks out, and the default branch has no commit yet.
    execFileSync("git", [
      "init",
      "--quiet",
      "--bare",
      "--template=",
      "--object-format=sha1",
      `--initial-branch=${defaultBranch}`,
      path,
    ]);
    const collaborators = new Set([user.id]);
    const repository = {id, owner, name, private: true, defaultBranch, path, collaborators, roomId: null};
    all.push(repository);
    return repository;
  }

  async function named<Body extends {owner: string; name: string}>(
    ctx: RequestContext,
    schema: z.ZodType<Body>,
  ) {
    const {user} = connectedSession(ctx);
    const body = await ctx.body(schema);
    const address = addressOf(body);
    // A present address wins over a former one, so a new repository can take over an address that
    // another has left.
    return {user, body, repository: accessible(user, findPresent(address) ?? redirects.get(address))};
  }

  routes.post("/tobble/github/repositories/private", async ctx => {
    const {user} = connectedSession(ctx);
    const {name, requestId} = await ctx.body(z.strictObject({name: segment, requestId: z.guid()}));
    const key = `${user.id} ${requestId}`;
    // `create` runs only for a new request id. The same id with the same name gives the known
    // repository, with another name a 409. A new id with a taken name fails in `create`.
    const creation = creations.get(key) ?? {name, repository: create(user, name)};
    if (creation.name !== name) throw new HttpError(409, "This request id was used for another name.");
    creations.set(key, creation);
    return {repository: describe(creation.repository)};
  });
  routes.post("/tobble/github/projects/resolve", async ctx => {
    const {repository} = await named(ctx, z.strictObject(fullName));
    return {project: linkOf(repository), repository: describe(repository)};
  });
  routes.post("/tobble/github/projects/prepare-import", async ctx => {
    const schema = z.strictObject({...fullName, repositoryId: z.int(), requestId: z.guid()});
    const {repository, body} = await named(ctx, schema);
    const {repositoryId, requestId} = body;
    // The id makes sure that the address still leads to the repository the app meant. A request id
    // can be reserved again for the same repository, but not for a second one.
    if (repository.id !== repositoryId || (reservations.get(requestId) ?? repository) !== repository)
      throw new HttpError(409, "This import belongs to another repository.");
    reservations.set(requestId, repository);
    return {prepared: true, requestId, repositoryId};
  });
  routes.post("/tobble/github/projects/link", async ctx => {
    const {user, repository, body} = await named(ctx, z.strictObject({...fullName, roomId: z.string()}));
    const {room} = projects.accessFor(user, body.roomId);
    link(repository, room.id);
    return {project: linkOf(repository)};
  });

  const linkedTo = (roomId: string) => all.find(repository => repository.roomId === roomId);
  // Reads the branches anew each time it is called. A project without a repository gets an empty
  // object.
  syncStatus(core).observeWith(({id}) => {
    const repository = linkedTo(id);
    return repository ? observe(repository) : {};
  });

  /** Throws 409 unless both sides are free or linked to each other. */
  function link(repository: HostedRepository, roomId: string): void {
    // Each `??` treats a free side as a match. A repository linked to project A passes for A, so
    // linking twice changes nothing, but fails for B. A free repository fails too if the project
    // has another one.
    if ((repository.roomId ?? roomId) !== roomId || (linkedTo(roomId) ?? repository) !== repository)
      throw new HttpError(409, "The repository or the project is linked already.");
    repository.roomId = roomId;
  }

  return {
    all: (): readonly HostedRepository[] => all,
    create,
    /** Renames or transfers a repository. Its former address keeps working until another repository takes it. */
    move(repository: HostedRepository, address: {readonly owner?: string; readonly name?: string}): void {
      // Must come before the assignment, which overwrites the old address. The entry holds the
      // repository itself, so it follows later moves too.
      redirects.set(addressOf(repository), repository);
      Object.assign(repository, address);
    },
    remove(repository: HostedRepository): void {
      all.splice(all.indexOf(repository), 1);
      // A redirect may still hold the repository. Without collaborators, a lookup through it ends
      // in a 404.
      repository.collaborators.clear();
    },
    link,
    linkedTo,
    /** Throws 404 unless the user has access. */
    byId: (user: User, id: number) =>
      accessible(
        user,
        all.find(repository => repository.id === id),
      ),
    /** The repository that an upload's request id was reserved for. */
    reservedFor: (requestId: string) => reservations.get(requestId),
  };
});

const AGENT_BRANCHES = "refs/heads/tobble/";

/** The sync status of a linked repository, read from its branches. Its default branch may not exist yet. */
function observe({id, owner, name, defaultBranch, path}: HostedRepository) {
  const git = (...args: string[]) =>
    execFileSync("git", ["--git-dir", path, ...args], {encoding: "utf8"}).trim();
  const ref = `refs/heads/${defaultBranch}`;
  // `for-each-ref` prints nothing for a missing branch instead of failing.
  const commit = git("for-each-ref", "--format=%(objectname)", ref);
  const main = commit ? {ref, commit} : null;
  // NUL separates the fields, because it cannot occur in a branch name or a subject.
  const format = "--format=%(refname)%00%(objectname)%00%(committerdate:unix)%00%(subject)";
  // Without such branches the output is empty and splits into one empty line, which `filter`
  // drops.
  const participants = git("for-each-ref", format, `${AGENT_BRANCHES}local-*`)
    .split("\n")
    .filter(Boolean)
    .map(line => {
      const [branch = "", tip = "", time, subject = ""] = line.split("\0");
      // Git counts the commits only on the default branch first, then those only on the agent's,
      // so 4 and 2 mean 4 behind and 2 ahead. Without a default branch there is nothing to compare
      // with, and both become null.
      const [behind, ahead] = main
        ? git("rev-list", "--left-right", "--count", `${commit}...${tip}`).split("\t").map(Number)
        : [];
      return {
        id: branch.slice(AGENT_BRANCHES.length),
        kind: "local",
        tool: subject.includes("Codex") ? "codex" : "claude-code",
        branch,
        lastActivityAt: Number(time) * 1000,
        state: "working",
        commit: tip,
        ahead: ahead ?? null,
        behind: behind ?? null,
      } as const;
    });
  return {repository: {id, owner, name}, main, participants};
}

/**
 * Picks the fields that the routes report, which leaves out the path on disk, the collaborators
 * and the link.
 */
const describe = ({id, owner, name, private: isPrivate, defaultBranch}: HostedRepository) => ({
  id,
  owner,
  name,
  private: isPrivate,
  defaultBranch,
});

const linkOf = ({id, owner, name, roomId}: HostedRepository) =>
  roomId === null ? null : {repositoryId: id, installationId: INSTALLATION_ID, owner, name, roomId};
