import type {RepositoryReference} from "#shared/service/records.ts";
import {downloadFileBlob} from "#src/lib/download-file.ts";
import type {RepositoryEdit, RepositoryFile} from "./repository-client.ts";

export const TEXT_FILE_MAX_BYTES = 512 * 1024;

export const FILE_MODES = {regular: "100644", executable: "100755", symbolicLink: "120000"} as const;

/** The file that is open in the editor. */
export interface RepositoryDraft {
  readonly path: string;
  /** The version it was opened from, and the one that a save is made against. */
  readonly base: RepositoryReference;
  /** Null for a new file. */
  readonly file: RepositoryFile | null;
  readonly status: "loading" | "text" | "large" | "binary" | "error";
  readonly error?: string;
  readonly original: string;
  /** With the file's own line endings. */
  readonly content: string;
  readonly mode: string;
  /** Failed without a refusal, so the service may have stored one of them. */
  readonly unconfirmedEdits?: readonly RepositoryEdit[] | undefined;
}

/** A new file counts as changed even while it is empty. */
export const isFileDraftChanged = (draft: RepositoryDraft | null): boolean =>
  draft?.status === "text" &&
  (!draft.file || draft.content !== draft.original || draft.mode !== draft.file.mode);

/** Only text that would be saved back byte for byte is editable, so the decoder is strict and keeps a BOM. */
export async function decodeFile(blob: Blob): Promise<Partial<RepositoryDraft>> {
  if (blob.size > TEXT_FILE_MAX_BYTES) return {status: "large"};
  const bytes = await blob.arrayBuffer();
  try {
    const text = new TextDecoder("utf-8", {fatal: true, ignoreBOM: true}).decode(bytes);
    return text.includes("\0") ? {status: "binary"} : {status: "text", original: text, content: text};
  } catch {
    return {status: "binary"};
  }
}

export function downloadFileDraft({path, content}: RepositoryDraft): void {
  downloadFileBlob(new Blob([content], {type: "text/plain;charset=utf-8"}), path || "draft.txt");
}

/** "" if the size is unknown. */
export function formatFileSize(bytes: number | undefined): string {
  if (bytes === undefined) return "";
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}
