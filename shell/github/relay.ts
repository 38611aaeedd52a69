import * as z from "zod/mini";

/** The service's GitHub API, which also hosts the Git relay. */
export const GITHUB_API_PATH = "/api/tobble/github";

/** Fixed by the service. */
const RELAY_TOKEN = /^lumoragit_[A-Za-z0-9_-]{43}$/;
const MAX_CREDENTIAL_LIFETIME_MS = 300_000;

export const repositoryIdSchema = z.int().check(z.positive());
export const isRepositoryId = (value: unknown) => repositoryIdSchema.safeParse(value).success;

const credentialSchema = z.object({token: z.string().check(z.regex(RELAY_TOKEN)), expiresAt: z.int()});

/** A short-lived password for one repository on the relay. */
export type GitCredential = z.infer<typeof credentialSchema>;

/** Returns undefined unless the value is a credential that expires within the next five minutes. */
export function parseGitCredential(value: unknown, now: number): GitCredential | undefined {
  const {data} = credentialSchema.safeParse(value);
  return data && data.expiresAt > now && data.expiresAt <= now + MAX_CREDENTIAL_LIFETIME_MS
    ? data
    : undefined;
}

/** The URL through which Git reaches a GitHub repository; the service holds GitHub's own tokens. */
export const relayUrl = (serverOrigin: string, repositoryId: number) =>
  `${serverOrigin}${GITHUB_API_PATH}/repositories/${repositoryId}.git`;
