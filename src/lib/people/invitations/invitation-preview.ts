import * as z from "zod/mini";
import {stringOrEmpty} from "#shared/service/lenient.ts";
import {api, apiPath} from "#src/lib/service/api.ts";

const previewSchema = z.object({roomName: stringOrEmpty, hostName: stringOrEmpty});
export type ProjectInvitationPreview = z.infer<typeof previewSchema>;

/** Needs no account, so the sign-in screen can name the project too. */
export const loadInvitationPreview = (code: string, signal: AbortSignal): Promise<ProjectInvitationPreview> =>
  api(apiPath`/invitations/${code}`, {signal, schema: previewSchema});
