/*
 * Turns a chosen way into a project into a service call, and supplies the error wording and the
 * invitation preview that go with it. A reopen goes through openProject, while join and create
 * post to the API with the session bundle schema. The entry is needed again to word an error, so a
 * caller keeps it until the request settles. The preview parses the invite with the same function
 * as the join, so both work from the same code.
 */
import {type SessionBundle, sessionBundleSchema} from "#shared/service/records.ts";
import {openProject} from "../app/projects/open-project.ts";
import {UNTITLED_PROJECT} from "../app/projects/recent-projects.ts";
import {delay} from "../delay.ts";
import {parseInvite} from "../people/invitations/invitation-codes.ts";
import {
  loadInvitationPreview,
  type ProjectInvitationPreview,
} from "../people/invitations/invitation-preview.ts";
import {api, REQUEST_TIMEOUT_MS} from "../service/api.ts";
import {CONNECTION_LOST} from "../service/api-error.ts";
import {useResource} from "../state/use-resource.ts";

const PREVIEW_DEBOUNCE_MS = 250;

/** A way into a project. */
export type ProjectEntry =
  | {readonly kind: "create"; readonly name: string}
  | {readonly kind: "join"; readonly invite: string}
  | {readonly kind: "reopen"; readonly projectId: string};

interface RoomCreate {
  readonly name: string;
  readonly template: "blank";
}

export function enterProject(entry: ProjectEntry, token: string): Promise<SessionBundle> {
  if (entry.kind === "reopen")
    return openProject(entry.projectId, {token, signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS)});
  const options = {method: "POST", token, timeoutMs: REQUEST_TIMEOUT_MS, schema: sessionBundleSchema};
  if (entry.kind === "join") return api("/join", {...options, body: {inviteCode: parseInvite(entry.invite)}});
  // Trimming comes first, so " Pond " is sent as "Pond" and a name of only spaces becomes
  // UNTITLED_PROJECT.
  const body: RoomCreate = {name: entry.name.trim() || UNTITLED_PROJECT, template: "blank"};
  return api("/rooms", {...options, body});
}

export function entryErrorText({kind}: ProjectEntry, error: string): string {
  // This case returns first, so a lost connection during a reopen keeps its own text after the
  // prefix.
  if (kind === "reopen") return `Could not reopen this project. ${error}`;
  return error === CONNECTION_LOST
    ? "Your workspace server is unavailable. Start it, then try again."
    : error;
}

/** What an invitation leads to, once the user has stopped typing it. Failures are left for the join to report. */
export function useInvitationPreview(invite: string): ProjectInvitationPreview | undefined {
  const code = parseInvite(invite);
  return useResource(code ? [invite] : null, async signal => {
    await delay(PREVIEW_DEBOUNCE_MS, signal);
    return loadInvitationPreview(code, signal);
  }).data;
}
