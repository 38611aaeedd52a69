import {memo, useMemo} from "react";
import {utf8Length} from "#shared/bytes/strict-text.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import type {KnowledgePages} from "#src/lib/workspace/knowledge/knowledge-pages.ts";
import {PAGE_BODY_MAX_BYTES, type PageDraft} from "#src/lib/workspace/knowledge/page-draft.ts";
import {isDraftOrDescendant, type PageIndex, pagePathLabel} from "#src/lib/workspace/knowledge/page-tree.ts";
import {onSaveKey} from "../pane/draft-guard.tsx";

const ParentOptions = memo(function ParentOptions({pages, draftId}: {pages: PageIndex; draftId: string}) {
  return [...pages.values()]
    .filter(page => !isDraftOrDescendant(page, draftId, pages))
    .map(page => {
      const path = pagePathLabel(page, pages);
      return (
        <option key={page.id} value={page.id}>
          {`${path && `${path} / `}${page.title}${page.archived ? " (archived)" : ""}`}
        </option>
      );
    });
});

/** The parent and content fields of Edit mode. */
export function PageFields({knowledge, draft}: {knowledge: KnowledgePages; draft: PageDraft}) {
  const {pages, readOnly} = useStore(knowledge.state);
  const bytes = useMemo(() => utf8Length(draft.body), [draft.body]);
  const isTooLarge = bytes > PAGE_BODY_MAX_BYTES;
  return (
    <>
      <label className="knowledge-parent">
        Parent page
        <select
          aria-label="Parent page"
          disabled={readOnly}
          value={draft.parentId ?? ""}
          onChange={event => knowledge.editDraft({parentId: event.target.value || null})}
        >
          <option value="">Project root</option>
          <ParentOptions pages={pages} draftId={draft.id} />
        </select>
      </label>
      <textarea
        className="knowledge-content"
        aria-label="Page content"
        aria-invalid={isTooLarge}
        placeholder="Write what the next session should know. Markdown is supported."
        readOnly={readOnly}
        value={draft.body}
        onChange={event => knowledge.editDraft({body: event.target.value})}
        onKeyDown={onSaveKey(() => knowledge.savePage())}
      />
      <p className={isTooLarge ? "hint knowledge-size over-limit" : "hint knowledge-size"}>
        {bytes.toLocaleString()} / 65,536 bytes
      </p>
    </>
  );
}
