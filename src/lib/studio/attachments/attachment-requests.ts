import {type MessageAttachment, messageAttachmentSchema} from "#shared/service/records.ts";
import {api, apiPath, downloadApiFile, REQUEST_TIMEOUT_MS} from "#src/lib/service/api.ts";

/** Long enough for the largest file on a slow connection. */
export const TRANSFER_TIMEOUT_MS = 300_000;

export interface ProjectAccess {
  readonly projectId: string;
  readonly token: string;
}

export interface AttachmentUpload {
  readonly id: string;
  readonly name: string;
  readonly mimeType: string;
  /** Base64. */
  readonly data: string;
  /** A JPEG data URL. */
  readonly preview?: string;
}

export function uploadAttachment(
  {projectId, token}: ProjectAccess,
  body: AttachmentUpload,
): Promise<MessageAttachment> {
  return api(apiPath`/rooms/${projectId}/attachments`, {
    method: "POST",
    body,
    token,
    schema: messageAttachmentSchema,
    timeoutMs: TRANSFER_TIMEOUT_MS,
  });
}

/** Fire and forget: an orphaned upload is invisible to the user. */
export function deleteAttachment({projectId, token}: ProjectAccess, id: string): void {
  api(apiPath`/rooms/${projectId}/attachments/${id}`, {
    method: "DELETE",
    token,
    timeoutMs: REQUEST_TIMEOUT_MS,
  }).catch(() => undefined);
}

export async function downloadAttachment(
  {projectId, token}: ProjectAccess,
  id: string,
  {preview = false, signal}: {readonly preview?: boolean; readonly signal?: AbortSignal} = {},
): Promise<Blob> {
  const path = apiPath`/rooms/${projectId}/attachments/${id}` + (preview ? "?preview=1" : "");
  const {blob} = await downloadApiFile(path, {token, signal, timeoutMs: TRANSFER_TIMEOUT_MS});
  return blob;
}
