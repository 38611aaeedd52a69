import {compareUtf8} from "#shared/bytes/strict-text.ts";
import {fileFolderConflicts} from "#shared/complete-copy/copy-names.ts";
import {refuse, shown} from "./export-errors.ts";
import type {
  FileClassification,
  FileRecord,
  FinishedRecords,
  ReadCarriedRecord,
  ReadDiskRecord,
  SourceView,
  WithheldFile,
} from "./export-records.ts";
import {baseName, credentialByContent} from "./files/content-checks.ts";
import {entriesInCommit} from "./history/object-stream.ts";

/** Names that some file system resolves to `.gitmodules`; Git rejects symlinks with these names. */
const GITMODULES_NAME = /^(?:\.gitmodules[. ]*|(?:gitmod~|gi7eba~)[0-9]+)$/i;
const BLOB_LINE = /^[0-9a-f]{40} blob$/;

/** Marks tracked credentials that are staged but not in HEAD, and so have never been shared. */
export async function markAddedSinceHead(
  {git}: Pick<SourceView, "git">,
  commit: string | null,
  disk: readonly ReadDiskRecord[],
): Promise<void> {
  const queried = disk.filter(record => record.tracked && credentialByContent(record));
  const results = git === undefined || commit === null ? [] : await entriesInCommit(git, commit, queried);
  for (const [index, record] of queried.entries())
    if (!BLOB_LINE.test(results[index] ?? "")) record.addedSinceHead = true;
}

/** Decides which files the copy includes, now that their content is known. */
export function finishRecords(collected: {
  readonly withheld: FileClassification["withheld"];
  readonly disk: readonly ReadDiskRecord[];
  readonly carried: readonly ReadCarriedRecord[];
}): FinishedRecords {
  const kept: FileRecord[] = [];
  const withheld: WithheldFile[] = [...collected.withheld];
  const contentWithheld: string[] = [];
  for (const record of [...collected.disk, ...collected.carried]) {
    const {path} = record;
    if (record.probe && record.privateKey) withheld.push({path, rule: "ssh-private-key"});
    else if (record.source === "disk" && isNew(record) && credentialByContent(record))
      contentWithheld.push(path);
    else if (record.mode === "120000" && GITMODULES_NAME.test(baseName(path)))
      refuse("UNSUPPORTED_PATH", {
        path,
        message: `${shown(path)} is a symbolic link, which Git can't store under that name. Replace it with a regular file or remove it, then try again.`,
      });
    else if (record.lfs) refuse("UNSUPPORTED_LFS", {path});
    else kept.push(record);
  }
  const byPath = (a: {readonly path: string}, b: {readonly path: string}) => compareUtf8(a.path, b.path);
  return {
    records: withoutPathConflicts(kept.sort(byPath)),
    withheld: withheld.sort(byPath),
    contentWithheld: contentWithheld.sort(compareUtf8),
  };
}

const isNew = (record: ReadDiskRecord) => !record.tracked || record.addedSinceHead === true;

/** Resolves directory/file conflicts between the index and the disk by dropping the index entry. */
function withoutPathConflicts(sorted: readonly FileRecord[]): readonly FileRecord[] {
  const dropped = new Set<FileRecord>();
  for (const [outer, inner] of fileFolderConflicts(sorted)) {
    if (dropped.has(outer) || dropped.has(inner)) continue;
    if (outer.source === "index") dropped.add(outer);
    else if (inner.source === "index") dropped.add(inner);
    else refuse("SOURCE_CHANGED", {path: outer.path});
  }
  return dropped.size === 0 ? sorted : sorted.filter(record => !dropped.has(record));
}
