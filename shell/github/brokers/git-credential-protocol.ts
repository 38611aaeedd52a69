import * as z from "zod/mini";
import {repositoryIdSchema} from "../relay.ts";

/** Limits both the request and the response, each one line of JSON. */
export const MAX_MESSAGE_LENGTH = 2048;
export const IDLE_TIMEOUT_MS = 10_000;

/** `helper-<repositoryId>.json`, the credential helper's argument. It contains no secret. */
export const helperConfigSchema = z.object({
  version: z.literal(1),
  serverOrigin: z.string(),
  repositoryId: repositoryIdSchema,
  socketPath: z.string(),
  binding: z.string(),
});
export type GitHelperConfig = z.infer<typeof helperConfigSchema>;

export const credentialRequestSchema = z.pick(helperConfigSchema, {
  serverOrigin: true,
  repositoryId: true,
  binding: true,
});
export type GitCredentialRequest = z.infer<typeof credentialRequestSchema>;
