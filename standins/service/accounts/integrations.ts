import {z} from "zod";
import {defineModule} from "../core.ts";
import {createIdempotencyCache} from "../http/idempotency.ts";
import {HttpError, type RequestContext} from "../http/router.ts";
import {rooms} from "../projects/rooms.ts";
import {accounts} from "./accounts.ts";
import {
  connectionDraftSchema,
  type IntegrationPackage,
  type IntegrationPreview,
  packageConnection,
  packageSkill,
  skillSourceSchema,
} from "./integration-packages.ts";

const ENGINES = ["opencode", "pi", "claude-code", "codex"];

const changeSchema = z.strictObject({
  requestId: z.uuid(),
  expectedRevision: z.int(),
  change: z.discriminatedUnion("operation", [
    z.strictObject({operation: z.literal("install"), packageDigest: z.string(), enabled: z.literal(true)}),
    z.strictObject({operation: z.literal("enable"), installationId: z.string(), enabled: z.boolean()}),
    z.strictObject({operation: z.literal("remove"), installationId: z.string()}),
  ]),
});

interface Installation {
  readonly id: string;
  readonly contents: IntegrationPackage;
  enabled: boolean;
}

/** The installations of one account or project. */
interface Library {
  revision: number;
  readonly installations: Map<string, Installation>;
  /** Only a package that was previewed can be installed. Keyed by digest. */
  readonly previewed: Map<string, IntegrationPackage>;
}

function describe({revision, installations}: Library) {
  const all = [...installations.values()];
  return {
    revision,
    installations: all.map(({id, enabled, contents: {name, kind, digest}}) => ({
      id,
      name,
      kind,
      enabled,
      packageDigest: digest,
    })),
    packages: all.map(({contents}) => contents),
  };
}

/** Saved skills and MCP connections. No engine loads them. */
export const integrations = defineModule(core => {
  const {routes} = core;
  const people = accounts(core);
  const projects = rooms(core);
  const libraries = new Map<string, Library>();
  const once = createIdempotencyCache<void>();

  function libraryOf(ownerId: string): Library {
    const library = libraries.get(ownerId) ?? {revision: 0, installations: new Map(), previewed: new Map()};
    libraries.set(ownerId, library);
    return library;
  }

  function authorize(ctx: RequestContext, scope: string, target: string): Library {
    if (scope === "user" && target === "me") return libraryOf(people.authenticate(ctx).id);
    if (scope !== "workspace") throw new HttpError(404, "The service has nothing at this address.");
    const {room, member} = projects.authorize(ctx, target);
    if (ctx.method !== "GET" && member.role !== "owner")
      throw new HttpError(403, "Only the project’s owner can change its skills and tools.");
    return libraryOf(room.id);
  }

  function remember(library: Library, preview: IntegrationPreview): IntegrationPreview {
    library.previewed.set(preview.package.digest, preview.package);
    return preview;
  }

  /** Replaces an installation of the same name, which is how a skill is updated. */
  function install({installations}: Library, contents: IntegrationPackage): void {
    const existing = [...installations.values()].find(other => other.contents.name === contents.name);
    const id = existing?.id ?? core.id("installation");
    installations.set(id, {id, contents, enabled: true});
  }

  function apply(library: Library, {expectedRevision, change}: z.infer<typeof changeSchema>): void {
    if (expectedRevision !== library.revision)
      throw new HttpError(409, "These installations changed elsewhere. Refresh, then try again.");
    if (change.operation === "install") {
      const contents = library.previewed.get(change.packageDigest);
      if (!contents) throw new HttpError(404, "Preview this package before saving it.");
      install(library, contents);
    } else {
      const installation = library.installations.get(change.installationId);
      if (!installation) throw new HttpError(404, "This installation no longer exists.");
      if (change.operation === "enable") installation.enabled = change.enabled;
      else library.installations.delete(installation.id);
    }
    library.revision += 1;
  }

  const base = "/integrations/:scope/:target";
  routes.get(base, (ctx, scope, target) => describe(authorize(ctx, scope, target)));
  routes.post(`${base}/preview-skill`, async (ctx, scope, target) =>
    remember(authorize(ctx, scope, target), packageSkill(await ctx.body(skillSourceSchema))),
  );
  routes.post(`${base}/preview-mcp`, async (ctx, scope, target) =>
    remember(authorize(ctx, scope, target), packageConnection(await ctx.body(connectionDraftSchema))),
  );
  routes.post(`${base}/change`, async (ctx, scope, target) => {
    const library = authorize(ctx, scope, target);
    const request = await ctx.body(changeSchema);
    once(request.requestId, request, () => apply(library, request));
    return describe(library);
  });

  routes.get("/integrations/workspace/:room/compatibility", (ctx, id) => {
    const {room, user} = projects.authorize(ctx, id);
    const unsupported = [user.id, room.id]
      .flatMap(ownerId => [...libraryOf(ownerId).installations.keys()])
      .map(installationId => ({installationId, reason: "This engine does not load installations."}));
    return {engines: ENGINES.map(engine => ({engine, unsupported}))};
  });

  return {
    /** Installs a package for a user or a room. */
    install: (ownerId: string, preview: IntegrationPreview) => install(libraryOf(ownerId), preview.package),
  };
});
