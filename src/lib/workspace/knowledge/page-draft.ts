import {utf8Length} from "#shared/bytes/strict-text.ts";
import {downloadBlob} from "#src/lib/download-file.ts";
import {shallowEqual} from "#src/lib/state/shallow-equal.ts";
import {takeCodeUnits} from "#src/lib/text/text-limits.ts";
import {formatRevisionTime} from "#src/lib/text/time.ts";
import type {KnowledgePage, PageRevision} from "./knowledge-client.ts";

export const PAGE_BODY_MAX_BYTES = 65_536;
export const PAGE_TITLE_MAX_LENGTH = 200;
const FILE_NAME_MAX_LENGTH = 80;

/** The editable part of a page. */
export type PageDraft = Pick<KnowledgePage, "id" | "title" | "body" | "parentId" | "archived">;

export const pageDraftOf = ({id, title, body, parentId, archived}: PageDraft): PageDraft => ({
  id,
  title,
  body,
  parentId,
  archived,
});

export const samePageDraft = (a: PageDraft, b: PageDraft): boolean =>
  shallowEqual(pageDraftOf(a), pageDraftOf(b));

/** Keeps the fields that differ from `base`, and takes the others from `newer`. */
export function rebasePageDraft(draft: PageDraft, base: PageDraft | null, newer: PageDraft): PageDraft {
  const rebase = <Field extends keyof PageDraft>(field: Field) =>
    draft[field] === base?.[field] ? newer[field] : draft[field];
  return {
    id: draft.id,
    title: rebase("title"),
    body: rebase("body"),
    parentId: rebase("parentId"),
    archived: rebase("archived"),
  };
}

export const isSavable = ({title, body}: Pick<PageDraft, "title" | "body">): boolean =>
  title.trim() !== "" && utf8Length(body) <= PAGE_BODY_MAX_BYTES;

/** Omits the parts that the service did not report. */
const joinKnown = (...parts: readonly string[]) => parts.filter(Boolean).join(" · ");

function authorRole({kind, harnessId, tool}: PageRevision["author"]): string {
  if (kind === "agent") return harnessId || "Agent";
  if (kind !== "external") return "";
  return tool ? `External ${tool} session` : "External session";
}

export const revisionAuthorLabel = ({author}: Pick<PageRevision, "author">): string =>
  joinKnown(author.name, authorRole(author));

export const revisionTitle = ({revision, summary}: PageRevision): string =>
  joinKnown(`Revision ${revision}`, summary);

export const savedBy = (revision: PageRevision): string =>
  joinKnown(revisionAuthorLabel(revision), formatRevisionTime(revision.updatedAt));

/** "Revision 3 · Ada · Mar 5, 2026, 3:07 PM" */
export const revisionByline = (revision: PageRevision): string =>
  joinKnown(`Revision ${revision.revision}`, savedBy(revision));

export function downloadKnowledgeDraft({title, body}: Pick<PageDraft, "title" | "body">): void {
  const name = takeCodeUnits(title.replace(/[^\p{L}\p{N} ._-]/gu, ""), FILE_NAME_MAX_LENGTH);
  const blob = new Blob([`# ${title}\n\n${body}`], {type: "text/markdown;charset=utf-8"});
  downloadBlob(blob, `${name || "knowledge-draft"}.md`);
}
