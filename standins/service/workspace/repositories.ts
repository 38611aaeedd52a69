/*
 * Keeps each room's repository in memory as a series of whole versions, each a reference plus a
 * list of files. An edit names the version it is based on, builds a new one with `withFile` and
 * makes it the latest through `attach`, which also tells the room's clients. Older versions and
 * the incoming side of conflicts stay in `versions`, so their files can still be fetched. A room
 * without a repository falls back to the shared document when its texts are read.
 */
import {isUtf8} from "node:buffer";
import {createHash, randomBytes} from "node:crypto";
import {isDeepStrictEqual} from "node:util";
import {z} from "zod";
import {isGitHistoryRepository, type RepositoryReference} from "#shared/service/records.ts";
import {defineModule} from "../core.ts";
import {REPOSITORY_REFERENCE} from "../http/promised-fields.ts";
import {HttpError} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";
import {collaboration} from "./collaboration.ts";

const TEXT_MAX_BYTES = 512 * 1024;
const RETRY_AFTER_MS = 250;

export interface RepositoryFile {
  readonly path: string;
  readonly mode: string;
  readonly bytes: number;
  readonly sha256: string;
  read(): Promise<Buffer>;
}

/** One saved version. */
export interface Repository {
  readonly reference: RepositoryReference;
  readonly files: readonly RepositoryFile[];
}

/**
 * Both sides are whole versions rather than texts, so a client can fetch either file by its
 * version reference.
 */
interface Conflict {
  readonly id: string;
  readonly path: string;
  readonly authorName: string;
  readonly current: Repository;
  readonly incoming: Repository;
}

interface StoredRepository {
  latest: Repository;
  /** Every version stays readable: drafts and conflicts name their own. */
  readonly versions: Map<string, Repository>;
  conflicts: readonly Conflict[];
  preparing: boolean;
}

/**
 * Accepts any object, because `latestOrConflict` compares it in full with the current reference.
 */
const base = z.record(z.string(), z.unknown());
const editSchema = z.strictObject({
  base,
  path: z
    .string()
    .max(4096)
    .refine(path => path.split("/").every(part => !["", ".", "..", ".git"].includes(part))),
  content: z
    .string()
    .refine(text => Buffer.byteLength(text) <= TEXT_MAX_BYTES)
    .nullable(),
  mode: z.enum(["100644", "100755"]),
});

export function repositoryFile(path: string, content: string | Buffer, mode = "100644"): RepositoryFile {
  // `Buffer.from` copies a buffer it is given, so later changes to the caller's buffer cannot make
  // the content differ from the hash. The length counts bytes rather than characters: "é" is 2.
  const bytes = Buffer.from(content);
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  return {path, mode, bytes: bytes.length, sha256, read: async () => bytes};
}

/** The query that selects a version when reading a file. */
const versionQuery = (reference: RepositoryReference): string =>
  isGitHistoryRepository(reference)
    ? `version=${reference.repositoryId}.${reference.revision}.${reference.workingCommit}`
    : `bundleSha256=${reference.bundleSha256}`;

/**
 * Derives the next reference from the previous one while keeping its form and, for "git-history",
 * its repository id. Revision 3 becomes 4 with a random commit id, so two versions built on the
 * same predecessor still get different references. The bundle hash is random as well and is not
 * computed from the files.
 */
function versionAfter(previous: RepositoryReference, files: readonly RepositoryFile[]): Repository {
  const totals = {fileCount: files.length, totalBytes: files.reduce((sum, file) => sum + file.bytes, 0)};
  const reference = isGitHistoryRepository(previous)
    ? {...previous, revision: Number(previous.revision) + 1, workingCommit: randomBytes(20).toString("hex")}
    : {...previous, bundleSha256: randomBytes(32).toString("hex")};
  return {reference: {...reference, ...totals}, files};
}

/** Without a `file`, the path is deleted. */
function withFile(
  {reference, files}: Repository,
  path: string,
  file: RepositoryFile | undefined,
): Repository {
  // An existing path is replaced at its position. For a new path the index is the list's length,
  // so nothing is removed and the file is appended. Deleting an unknown path leaves the list alone
  // but still makes a new version.
  const index = files.findIndex(existing => existing.path === path);
  return versionAfter(
    reference,
    files.toSpliced(index < 0 ? files.length : index, 1, ...(file ? [file] : [])),
  );
}

/** Omits links, binary files and oversized files. */
async function textsOf({files}: Repository): Promise<Record<string, string>> {
  const texts: [string, string][] = [];
  for (const file of files) {
    if (file.mode === "120000" || file.bytes > TEXT_MAX_BYTES) continue;
    const content = await file.read();
    // A zero byte is valid UTF-8, so it needs its own check to count as a sign of binary content.
    if (isUtf8(content) && !content.includes(0)) texts.push([file.path, content.toString()]);
  }
  return Object.fromEntries(texts);
}

/** Project repositories: listings, file bytes, edits against a version, and conflicts. */
export const repositories = defineModule(core => {
  const {routes} = core;
  const projects = rooms(core);
  const byRoom = new WeakMap<Room, StoredRepository>();
  // Keyed by the version object. A new version is a new object, so an edit needs no cache
  // clearing.
  const textCache = new WeakMap<Repository, Promise<Record<string, string>>>();

  // Replaces both versions with their references, which keeps file lists out of the snapshot.
  const conflictsOf = (room: Room) =>
    (byRoom.get(room)?.conflicts ?? []).map(conflict => ({
      ...conflict,
      current: conflict.current.reference,
      incoming: conflict.incoming.reference,
    }));
  projects.extendSnapshot(room => ({
    projectRepository: byRoom.get(room)?.latest.reference,
    repositoryConflicts: conflictsOf(room),
  }));

  function stored(room: Room): StoredRepository {
    const repository = byRoom.get(room);
    if (!repository) throw new HttpError(404, "This project has no repository.");
    return repository;
  }

  /** Makes `version` the latest. */
  function attach(room: Room, version: Repository): void {
    // The first call creates the record. Later ones keep its older versions, open conflicts and
    // `preparing` flag.
    const repository = byRoom.get(room) ?? {
      latest: version,
      versions: new Map(),
      conflicts: [],
      preparing: false,
    };
    repository.latest = version;
    repository.versions.set(versionQuery(version.reference), version);
    byRoom.set(room, repository);
    projects.notifyChanged(room);
  }

  function latestOrConflict(room: Room, reference: unknown): Repository {
    const {latest} = stored(room);
    // The client sends back the reference it was given, so the comparison uses the outgoing form
    // rather than the stored one. Any difference means that the edit rests on another version.
    if (!isDeepStrictEqual(reference, core.outgoing(latest.reference, REPOSITORY_REFERENCE)))
      throw new HttpError(409, "The project has a newer version.");
    return latest;
  }

  routes.get("/rooms/:room/repository", (ctx, id) => {
    const {room} = projects.authorize(ctx, id);
    const {latest, preparing} = stored(room);
    // Only the listing is held back; reading a file by its version does not look at this flag.
    if (preparing) return {preparing, retryAfterMs: RETRY_AFTER_MS};
    const files = latest.files.map(({path, bytes, mode}) => ({path, size: bytes, mode}));
    return {reference: latest.reference, files, conflicts: conflictsOf(room)};
  });

  routes.get("/rooms/:room/repository/file", async (ctx, id) => {
    const {versions} = stored(projects.authorize(ctx, id).room);
    // What remains of the query after removing `path` must equal the key made by `versionQuery`,
    // so an extra parameter leads to a 404.
    const query = new URLSearchParams(ctx.query);
    query.delete("path");
    const file = versions.get(String(query))?.files.find(({path}) => path === ctx.query.get("path"));
    if (!file) throw new HttpError(404, "This version of the project has no such file.");
    const bytes = await file.read();
    ctx.response.writeHead(200, {"Content-Type": "application/octet-stream"}).end(bytes);
  });

  routes.post("/rooms/:room/repository/edit", async (ctx, id) => {
    const {room} = projects.authorize(ctx, id);
    const {base, path, content, mode} = await ctx.body(editSchema);
    const latest = latestOrConflict(room, base);
    // Checks both directions: a file "src" blocks "src/app.js", and a file "src/app.js" blocks
    // "src". An identical path does not clash, so ordinary edits pass.
    if (latest.files.some(file => file.path.startsWith(`${path}/`) || path.startsWith(`${file.path}/`)))
      throw new HttpError(400, "A file and a folder cannot have the same path.");
    // There is no await between the version check and this call. Of two edits on the same base,
    // the second therefore sees the new version and gets a 409.
    attach(room, withFile(latest, path, content === null ? undefined : repositoryFile(path, content, mode)));
    return {};
  });

  routes.post("/rooms/:room/repository/conflicts/:conflict", async (ctx, id, conflictId) => {
    const {room} = projects.authorize(ctx, id);
    const choice = await ctx.body(z.strictObject({base, resolution: z.enum(["current", "incoming"])}));
    // The base must be current for either choice, even when the file will stay as it is.
    const latest = latestOrConflict(room, choice.base);
    const repository = stored(room);
    const conflict = repository.conflicts.find(candidate => candidate.id === conflictId);
    if (!conflict) throw new HttpError(409, "These changes were already reviewed.");
    // Removed before `attach`, which notifies clients, so the snapshot they get no longer lists
    // the conflict.
    repository.conflicts = repository.conflicts.filter(other => other !== conflict);
    // Only the conflicting path is taken from the incoming version, so edits made to other files
    // since the report survive.
    const incoming = conflict.incoming.files.find(({path}) => path === conflict.path);
    // Choosing "current" attaches the same version again, which creates nothing new but still
    // notifies clients.
    attach(room, choice.resolution === "incoming" ? withFile(latest, conflict.path, incoming) : latest);
    return {};
  });

  return {
    attach,
    of: (room: Room): Repository | undefined => byRoom.get(room)?.latest,

    /** The project's text files by path: its repository's, or the shared files if it has none. */
    readTexts(room: Room): Promise<Record<string, string>> {
      const latest = byRoom.get(room)?.latest;
      if (!latest) return collaboration(core).readFiles(room);
      const texts = textCache.get(latest) ?? textsOf(latest);
      // The promise itself is stored, so calls that overlap share one pass over the files.
      textCache.set(latest, texts);
      return texts;
    },

    /** Gives a room a repository with these files. Only the "bundle" form can have conflicts. */
    create(
      room: Room,
      files: readonly RepositoryFile[],
      form: "git-history" | "bundle" = "git-history",
    ): void {
      const totals = {fileCount: 0, totalBytes: 0};
      // A starting point for `versionAfter`, which fills in the totals and the version ids. The
      // first version of a "git-history" repository is thus revision 1.
      const empty: RepositoryReference =
        form === "bundle"
          ? {bundleSha256: "", ...totals}
          : {kind: form, repositoryId: core.id("repository"), revision: 0, workingCommit: "", ...totals};
      attach(room, versionAfter(empty, files));
    },

    /** While true, listings only ask the client to retry. */
    setPreparing(room: Room, preparing: boolean): void {
      stored(room).preparing = preparing;
    },

    /** Records `file` as an incoming change without applying it. */
    reportConflict(room: Room, authorName: string, file: RepositoryFile): void {
      const repository = stored(room);
      const current = repository.latest;
      const incoming = withFile(current, file.path, file);
      // Registering the incoming version makes its files readable by reference, while `latest`
      // stays as it is.
      repository.versions.set(versionQuery(incoming.reference), incoming);
      const conflict = {id: core.id("conflict"), path: file.path, authorName, current, incoming};
      repository.conflicts = [...repository.conflicts, conflict];
      projects.notifyChanged(room);
    },
  };
});
