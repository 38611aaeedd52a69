import * as z from "zod/mini";
import {utf8Length} from "#shared/bytes/strict-text.ts";
import {
  filteredList,
  lenient,
  lenientTime,
  nonEmptyString,
  timeOrEmpty,
  withFallback,
} from "#shared/service/lenient.ts";
import {api, apiPath, errorStatus, REQUEST_TIMEOUT_MS} from "#src/lib/service/api.ts";

export const SECRET_NAME_MAX_LENGTH = 64;
const SECRET_VALUE_MAX_BYTES = 4096;

export const SECRET_NAME_SCHEMA = z
  .string()
  .check(z.regex(/^[A-Z][A-Z0-9_]{0,63}$/, "Use UPPER_SNAKE_CASE, like RAILWAY_TOKEN."));

const SECRET_VALUE_SCHEMA = z.string().check(
  z.trim(),
  z.minLength(1, "The value is empty."),
  z.refine(value => utf8Length(value) <= SECRET_VALUE_MAX_BYTES, "The value is longer than 4 KiB."),
  z.refine(value => !value.includes("\0"), "The value contains a NUL character."),
);

const secretSchema = z.object({
  name: nonEmptyString,
  updatedBy: withFallback(z.object({name: nonEmptyString}), {name: "a member"}),
  updatedAt: timeOrEmpty,
  lastUsedAt: lenientTime,
  /** The service can no longer decrypt the value. */
  unreadable: lenient(z.boolean()),
});
/** A secret as the service lists it: never with its value. */
export type ProjectSecret = Readonly<z.infer<typeof secretSchema>>;

const secretListSchema = z.object({secrets: filteredList(secretSchema)});

const secretsPath = (projectId: string) => apiPath`/rooms/${projectId}/secrets`;
const secretPath = (projectId: string, name: string) => secretsPath(projectId) + apiPath`/${name}`;

export const sortByName = (secrets: readonly ProjectSecret[]): readonly ProjectSecret[] =>
  secrets.toSorted((a, b) => a.name.localeCompare(b.name));

export async function listSecrets(projectId: string, signal: AbortSignal): Promise<readonly ProjectSecret[]> {
  return (await api(secretsPath(projectId), {signal, schema: secretListSchema})).secrets;
}

/** Sends the trimmed value. Throws without a request if the value is invalid. */
export async function saveSecret(projectId: string, name: string, value: string): Promise<ProjectSecret> {
  const checked = z.safeParse(SECRET_VALUE_SCHEMA, value);
  if (!checked.success) throw new Error(checked.error.issues[0]?.message);
  const body = {value: checked.data};
  return api(secretPath(projectId, name), {
    method: "PUT",
    body,
    schema: secretSchema,
    timeoutMs: REQUEST_TIMEOUT_MS,
  });
}

/** Succeeds if another member has already removed the secret. */
export async function removeSecret(projectId: string, name: string): Promise<void> {
  try {
    await api(secretPath(projectId, name), {method: "DELETE", timeoutMs: REQUEST_TIMEOUT_MS});
  } catch (error) {
    if (errorStatus(error) !== 404) throw error;
  }
}
