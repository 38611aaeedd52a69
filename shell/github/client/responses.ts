import * as z from "zod/mini";
import type {GithubProjectLink, GithubRepository} from "#shared/bridge/tobble.ts";
import {sentServiceId} from "#shared/service/ids.ts";
import {repositoryIdSchema} from "../relay.ts";
import {isRepositorySegment} from "../repository-names.ts";

const segment = z.string().check(z.refine(isRepositorySegment));

const repositorySchema = z.object({
  id: repositoryIdSchema,
  owner: segment,
  name: segment,
  private: z.boolean(),
  defaultBranch: z.string().check(z.minLength(1), z.maxLength(255)),
});

const projectSchema = z.object({
  repositoryId: repositoryIdSchema,
  installationId: z.int().check(z.positive()),
  owner: segment,
  name: segment,
  roomId: sentServiceId,
});

/** The messages are for developers: the bridge replaces them with generic copy. */
export function parseResponse<Value>(schema: z.ZodMiniType<Value>, json: unknown, message: string): Value {
  const result = schema.safeParse(json);
  if (!result.success) throw new Error(message);
  return result.data;
}

export const isConnected = (json: unknown) =>
  parseResponse(z.looseObject({}), json, "GitHub connection returned an invalid status.").connected === true;

export interface AccountIdentity {
  readonly actorId: string;
  readonly sessionId: string;
}

export const identityOf = (json: unknown): AccountIdentity =>
  parseResponse(
    z.object({actorId: sentServiceId, sessionId: sentServiceId}),
    json,
    "The account identity could not be verified.",
  );

export const repositoryOf = (json: unknown): GithubRepository =>
  parseResponse(
    z.object({repository: repositorySchema}),
    json,
    "GitHub connection returned an invalid repository.",
  ).repository;

export const projectOf = (json: unknown): GithubProjectLink | null =>
  parseResponse(
    z.object({project: z.nullable(projectSchema)}),
    json,
    "GitHub connection returned an invalid project.",
  ).project;
