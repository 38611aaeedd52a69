import {ATTACHMENT_LIMITS} from "#shared/attachment-limits.ts";
import {trackInFlightWork} from "#src/lib/app/leaving/in-flight-work.ts";
import {errorText} from "#src/lib/service/api.ts";
import {
  type AttachmentDraft,
  clearAttachmentDrafts,
  readAttachmentDrafts,
  updateAttachmentDrafts,
} from "./attachment-drafts.ts";
import {makeImagePreview, readFileAsDataUrl} from "./attachment-files.ts";
import {deleteAttachment, type ProjectAccess, uploadAttachment} from "./attachment-requests.ts";

export interface AttachmentUploadsOptions extends ProjectAccess {
  readonly draftKey: string;
  /** Called just before a file is added or removed. */
  readonly onChange: () => void;
  readonly onError: (text: string) => void;
}

type Sized = {readonly size: number};

function limitProblem(held: readonly Sized[], added: readonly Sized[]): string | undefined {
  const all = [...held, ...added];
  if (all.length > ATTACHMENT_LIMITS.count) return "Attach up to eight files at a time.";
  if (added.some(({size}) => size === 0 || size > ATTACHMENT_LIMITS.fileBytes))
    return "Choose non-empty files up to 10 MB each.";
  if (all.reduce((total, {size}) => total + size, 0) > ATTACHMENT_LIMITS.totalBytes)
    return "Keep attachments under 25 MB per message.";
  return undefined;
}

/** Adds files to one draft list and uploads them right away, so that sending only has to name their ids. */
export function createAttachmentUploads({draftKey, onChange, onError, ...access}: AttachmentUploadsOptions) {
  const find = (id: string) => readAttachmentDrafts(draftKey).find(draft => draft.id === id);
  const patch = (id: string, fields: Partial<AttachmentDraft>) =>
    updateAttachmentDrafts(draftKey, drafts =>
      drafts.map(draft => (draft.id === id ? {...draft, ...fields} : draft)),
    );

  const upload = async ({id, name}: AttachmentDraft, file: File) => {
    try {
      const preview = await makeImagePreview(file);
      if (preview) patch(id, {thumbnail: preview});
      const url = await readFileAsDataUrl(file);
      if (!find(id)) return;
      const data = url.slice(url.indexOf(",") + 1);
      const mimeType = file.type || "application/octet-stream";
      const attachment = await uploadAttachment(access, {id, name, mimeType, data, preview});
      if (find(id)) patch(id, {attachment});
      else deleteAttachment(access, attachment.id);
    } catch (error) {
      patch(id, {error: errorText(error, "Upload failed. Remove the file and add it again.")});
    }
  };

  const addInOrder = async (files: readonly File[]) => {
    const problem = limitProblem(readAttachmentDrafts(draftKey), files);
    if (problem) return onError(problem);
    onChange();
    const added = files.map(file => ({
      file,
      draft: {id: crypto.randomUUID(), name: file.name || "Pasted image.png", size: file.size},
    }));
    updateAttachmentDrafts(draftKey, drafts => [...drafts, ...added.map(({draft}) => draft)]);
    for (const {draft, file} of added) await upload(draft, file);
  };

  return {
    /** Adds all the files or none. Never rejects: a failed upload marks its draft. */
    async add(files: readonly File[]): Promise<void> {
      if (files.length > 0) await trackInFlightWork(addInOrder(files));
    },

    remove(id: string): void {
      const attachment = find(id)?.attachment;
      onChange();
      clearAttachmentDrafts(draftKey, [id]);
      if (attachment) deleteAttachment(access, attachment.id);
    },
  };
}
