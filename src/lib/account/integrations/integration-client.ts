/*
 * Talks to the service about skills and MCP connections: it loads the saved list, previews a
 * draft, submits a change and loads what each engine supports. The calls take a base path from
 * integrationsPath, which selects the account or one project. A draft is first previewed, which
 * yields a package with a digest; an install then names that digest, together with the revision of
 * the list it was based on. Answers are parsed with mostly lenient schemas, so many missing fields
 * get a default.
 */
import * as z from "zod/mini";
import {
  booleanOrFalse,
  id,
  lenient,
  lenientList,
  lenientString,
  nonEmptyString,
  numberOrZero,
  opaqueValue,
  stringOrEmpty,
} from "#shared/service/lenient.ts";
import {tryParseJson} from "#shared/text/json.ts";
import {HARNESS_LABELS, isHarnessId} from "#src/lib/models/harness/harness-catalog.ts";
import {api, apiPath} from "#src/lib/service/api.ts";

/** A preview downloads a repository. */
const TIMEOUT_MS = 60_000;

/**
 * The digest must be a non-empty string, because an install refers to its package by the digest
 * alone.
 */
const packageSchema = z.object({
  digest: nonEmptyString,
  name: stringOrEmpty,
  description: stringOrEmpty,
  /** Anything but "skill" is an MCP connection. */
  kind: stringOrEmpty,
  source: lenient(
    z.object({kind: stringOrEmpty, uri: stringOrEmpty, path: stringOrEmpty, revision: stringOrEmpty}),
  ),
  files: lenientList(z.object({path: z.string(), bytes: numberOrZero})),
  mcp: z.optional(z.unknown()),
});
export type IntegrationPackage = z.infer<typeof packageSchema>;

const installationSchema = z.object({
  id,
  name: stringOrEmpty,
  kind: stringOrEmpty,
  enabled: booleanOrFalse,
  packageDigest: stringOrEmpty,
});
export type IntegrationInstallation = z.infer<typeof installationSchema>;

/**
 * The revision is opaque here: it is not interpreted, only sent back as the expected revision of a
 * change.
 */
const listSchema = z.object({
  revision: opaqueValue,
  installations: lenientList(installationSchema),
  packages: lenientList(packageSchema),
});
export type IntegrationList = z.infer<typeof listSchema>;

const previewSchema = z.object({package: packageSchema, skillText: lenientString});
export type IntegrationPreview = z.infer<typeof previewSchema>;

/**
 * Each engine lists the installations it cannot use, with a reason for each; engineNotes turns
 * this around to answer for one installation.
 */
const compatibilitySchema = z.object({
  engines: lenientList(
    z.object({
      engine: nonEmptyString,
      qualification: z.optional(z.unknown()),
      unsupported: lenientList(z.object({installationId: id, reason: stringOrEmpty})),
    }),
  ),
});
export type IntegrationCompatibility = z.infer<typeof compatibilitySchema>;

/**
 * An install names a package by digest, since it has no installation id yet; the other operations
 * name an existing installation. Switching one off is also "enable", with `enabled` set to false.
 */
export type IntegrationOperation =
  | {readonly operation: "install"; readonly packageDigest: string; readonly enabled: true}
  | {readonly operation: "enable"; readonly installationId: string; readonly enabled: boolean}
  | {readonly operation: "remove"; readonly installationId: string};

export interface IntegrationChange {
  readonly requestId: string;
  /**
   * Must come from the list that the user was looking at when making the change.
   */
  readonly expectedRevision: IntegrationList["revision"];
  readonly change: IntegrationOperation;
}

/** The form's fields for both types, so that switching the type loses nothing. */
export interface IntegrationDraft {
  readonly type: "skill" | "mcp";
  readonly repository: string;
  readonly revision: string;
  readonly path: string;
  readonly name: string;
  readonly description: string;
  /** JSON text. */
  readonly definition: string;
}

/**
 * The definition starts as an indented JSON skeleton for an HTTP connection, so the user fills in
 * values instead of writing the structure.
 */
export const EMPTY_INTEGRATION_DRAFT: IntegrationDraft = {
  type: "skill",
  repository: "",
  revision: "",
  path: "",
  name: "",
  description: "",
  definition: JSON.stringify({transport: "http", url: "", headers: {}}, null, 2),
};

/** The base path of a project's installations, or else of the account's. */
export const integrationsPath = (projectId?: string): string =>
  projectId ? apiPath`/integrations/workspace/${projectId}` : "/integrations/user/me";

export const loadIntegrations = (basePath: string, signal?: AbortSignal): Promise<IntegrationList> =>
  api(basePath, {signal, timeoutMs: TIMEOUT_MS, schema: listSchema});

export const loadCompatibility = (basePath: string, signal: AbortSignal): Promise<IntegrationCompatibility> =>
  api(`${basePath}/compatibility`, {signal, schema: compatibilitySchema});

type SkillSource = Pick<IntegrationDraft, "repository" | "revision" | "path">;

interface McpConnectionDraft extends Pick<IntegrationDraft, "name" | "description"> {
  /** Parsed JSON, which the service validates. */
  readonly definition: unknown;
}

/**
 * Picks only the fields that belong to the draft's type, so leftovers from the other type are not
 * sent.
 */
function entryOf(draft: IntegrationDraft): SkillSource | McpConnectionDraft {
  const {type, repository, revision, path, name, description, definition} = draft;
  if (type === "skill") return {repository, revision, path};
  const parsed = tryParseJson(definition);
  // Only undefined counts as a parse failure. Valid JSON of the wrong shape, such as null, goes on
  // to the service, which judges it.
  if (parsed === undefined) throw new Error("Enter a valid JSON connection definition.");
  return {name, description, definition: parsed};
}

/**
 * Because the function is async, an invalid definition rejects the promise like a failed request
 * would, before anything is sent.
 */
export async function previewIntegration(
  basePath: string,
  draft: IntegrationDraft,
): Promise<IntegrationPreview> {
  const options = {method: "POST", body: entryOf(draft), timeoutMs: TIMEOUT_MS, schema: previewSchema};
  // The type ends the path, giving "preview-skill" or "preview-mcp", and so matches the body that
  // entryOf built.
  return api(`${basePath}/preview-${draft.type}`, options);
}

export const submitIntegrationChange = (
  basePath: string,
  body: IntegrationChange,
): Promise<IntegrationList> =>
  api(`${basePath}/change`, {method: "POST", body, timeoutMs: TIMEOUT_MS, schema: listSchema});

/** Why each engine cannot use an installation. */
export function engineNotes(compatibility: IntegrationCompatibility | undefined, id: string): string[] {
  // Without compatibility data there are no notes. An engine missing from the catalog is shown by
  // its raw id.
  return (compatibility?.engines ?? []).flatMap(({engine, qualification, unsupported}) => {
    const label = isHarnessId(engine) ? HARNESS_LABELS[engine] : engine;
    // An engine without a qualification gets the fixed sentence instead of its own reason, but
    // still only if it lists this installation.
    return unsupported
      .filter(({installationId}) => installationId === id)
      .map(({reason}) => `${label}: ${qualification ? reason : "Engine loading is not available yet."}`);
  });
}
