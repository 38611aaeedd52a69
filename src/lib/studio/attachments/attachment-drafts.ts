import * as z from "zod/mini";
import {ATTACHMENT_LIMITS} from "#shared/attachment-limits.ts";
import {filteredList, lenientString} from "#shared/service/lenient.ts";
import {type MessageAttachment, messageAttachmentSchema} from "#shared/service/records.ts";
import {createStore, type ReadableStore} from "#src/lib/state/store.ts";
import {readSessionJson, writeSessionJson} from "#src/lib/storage/web-storage.ts";

/** A file in the composer. */
export interface AttachmentDraft {
  /** Becomes the attachment's id. */
  readonly id: string;
  readonly name: string;
  readonly size: number;
  /** A JPEG data URL. */
  readonly thumbnail?: string;
  /** Set once the upload has succeeded. */
  readonly attachment?: MessageAttachment;
  readonly error?: string;
}

type Drafts = readonly AttachmentDraft[];

export const isFailed = (draft: AttachmentDraft): boolean => draft.error !== undefined;
export const isUploading = (draft: AttachmentDraft): boolean => !draft.attachment && !isFailed(draft);

const storedDraftsSchema = filteredList(
  z.object({
    id: z.string(),
    name: z.string(),
    size: z.number(),
    thumbnail: lenientString,
    attachment: messageAttachmentSchema,
  }),
);

const lists = new Map<string, Drafts>();
const revision = createStore(0);
const notify = () => revision.update(count => count + 1);
const storageKey = (key: string) => `lumora:attachments:${key}`;

/** Changes whenever any list does. */
export const attachmentDraftsRevision: ReadableStore<number> = revision;

/** Returns the same array until the list changes. Finished uploads survive a reload. */
export function readAttachmentDrafts(key: string): Drafts {
  return lists.get(key) ?? load(key);
}

function load(key: string): Drafts {
  const stored = z.safeParse(storedDraftsSchema, readSessionJson(storageKey(key))).data ?? [];
  const drafts = stored.filter(({id, attachment}) => attachment.id === id).slice(0, ATTACHMENT_LIMITS.count);
  lists.set(key, drafts);
  return drafts;
}

export function updateAttachmentDrafts(key: string, change: (drafts: Drafts) => Drafts): void {
  const drafts = change(readAttachmentDrafts(key));
  lists.set(key, drafts);
  writeSessionJson(
    storageKey(key),
    drafts.filter(({attachment}) => attachment),
  );
  notify();
}

/** Drops drafts from the list and leaves their files on the service. */
export function clearAttachmentDrafts(key: string, ids: readonly string[]): void {
  updateAttachmentDrafts(key, drafts => drafts.filter(({id}) => !ids.includes(id)));
}

/** Clears every list held in memory, when the account signs out. */
export function resetAttachmentDrafts(): void {
  lists.clear();
  notify();
}
