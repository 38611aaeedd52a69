import {ChevronRight, FileText, RefreshCw} from "lucide-react";
import {memo, useLayoutEffect, useMemo, useRef, useState} from "react";
import {EmptyNote, IconButton, TextButton} from "#src/kit/controls.tsx";
import {isElementVisible} from "#src/lib/focus.ts";
import {shallowEqual, useStore} from "#src/lib/state/use-store.ts";
import type {KnowledgePages} from "#src/lib/workspace/knowledge/knowledge-pages.ts";
import {pagePathLabel, visibleTreePages} from "#src/lib/workspace/knowledge/page-tree.ts";
import {PaneSearch} from "../pane/pane-parts.tsx";
import {useRevealed} from "./use-revealed.ts";

const QUERY_MAX_LENGTH = 200;

interface SidebarProps {
  readonly knowledge: KnowledgePages;
  readonly projectName: string;
}

interface ListProps extends SidebarProps {
  readonly showArchived: boolean;
}

export function KnowledgeSidebar({knowledge, projectName}: SidebarProps) {
  const {query, listLoading, searching, area} = useStore(
    knowledge.state,
    ({query, listLoading, searching, area}) => ({query, listLoading, searching, area}),
    shallowEqual,
  );
  const [showArchived, setShowArchived] = useState(false);
  const list = useRef<HTMLDivElement>(null);
  const List = query.trim() ? SearchResults : PageTree;

  // Going back to the list in the narrow layout hides the button that had the focus.
  useLayoutEffect(() => {
    const row = area === "list" && list.current?.querySelector<HTMLElement>("[aria-current='true']");
    if (row && isElementVisible(row)) row.focus();
  }, [area]);

  return (
    <nav className="pane-sidebar" aria-label="Knowledge pages">
      <PaneSearch
        aria-label="Search knowledge"
        placeholder="Search pages…"
        maxLength={QUERY_MAX_LENGTH}
        value={query}
        onChange={event => knowledge.search(event.target.value)}
      />
      <div ref={list} className="pane-list" aria-busy={listLoading || searching}>
        <List knowledge={knowledge} projectName={projectName} showArchived={showArchived} />
      </div>
      <div className="pane-footer">
        <label className="pane-checkbox">
          <input
            type="checkbox"
            checked={showArchived}
            onChange={({target}) => setShowArchived(target.checked)}
          />
          Show archived
        </label>
        <IconButton label="Refresh knowledge" busy={listLoading} onClick={knowledge.refreshKnowledge}>
          <RefreshCw size={14} />
        </IconButton>
      </div>
    </nav>
  );
}

function SearchResults({knowledge, projectName, showArchived}: ListProps) {
  const {results, searching, pages, openId} = useStore(
    knowledge.state,
    ({results, searching, pages, draft}) => ({results, searching, pages, openId: draft?.id}),
    shallowEqual,
  );
  const shown = useRevealed(results.filter(page => showArchived || !page.archived));
  if (searching) return <EmptyNote compact>Searching…</EmptyNote>;
  if (shown.length === 0)
    return (
      <EmptyNote compact>
        No matching pages. <TextButton onClick={() => knowledge.search("")}>Clear search</TextButton>
      </EmptyNote>
    );
  return shown.map(page => (
    <SearchResult
      key={page.id}
      knowledge={knowledge}
      id={page.id}
      title={page.title}
      location={(pagePathLabel(page, pages) || projectName) + (page.archived ? " · Archived" : "")}
      snippet={page.snippet}
      isOpen={page.id === openId}
    />
  ));
}

/** Rows take primitives, so that a refreshed list re-renders only the rows that changed. */
interface RowProps {
  readonly knowledge: KnowledgePages;
  readonly id: string;
  readonly title: string;
  readonly isOpen: boolean;
}

const SearchResult = memo(function SearchResult(props: RowProps & {location: string; snippet?: string}) {
  const {knowledge, id, title, isOpen, location, snippet} = props;
  return (
    <button
      type="button"
      className="pane-row knowledge-result"
      aria-current={isOpen}
      onClick={() => knowledge.openPage(id)}
    >
      <strong>{title}</strong>
      <small>{location}</small>
      {snippet && <span>{snippet}</span>}
    </button>
  );
});

function PageTree({knowledge, showArchived}: ListProps) {
  const {pages, expanded, listLoading, openId} = useStore(
    knowledge.state,
    ({pages, expanded, listLoading, draft}) => ({pages, expanded, listLoading, openId: draft?.id}),
    shallowEqual,
  );
  const rows = useMemo(
    () => visibleTreePages(pages, showArchived, expanded),
    [pages, showArchived, expanded],
  );
  return (
    <>
      <ul>
        {useRevealed(rows).map(({page: {id, title, archived}, level, hasChildren}) => (
          <PageRow
            key={id}
            {...{knowledge, id, title, archived, level, hasChildren}}
            isOpen={id === openId}
            isExpanded={expanded.has(id)}
          />
        ))}
      </ul>
      {listLoading ? (
        <EmptyNote compact>Loading pages…</EmptyNote>
      ) : (
        rows.length === 0 && <EmptyNote compact>No pages yet.</EmptyNote>
      )}
    </>
  );
}

interface PageRowProps extends RowProps {
  readonly archived: boolean;
  readonly level: number;
  readonly hasChildren: boolean;
  readonly isExpanded: boolean;
}

const PageRow = memo(function PageRow(props: PageRowProps) {
  const {knowledge, id, title, archived, level, hasChildren, isOpen, isExpanded} = props;
  return (
    <li className="knowledge-row" style={{"--level": level}}>
      {hasChildren ? (
        <IconButton
          label={`${isExpanded ? "Collapse" : "Expand"} ${title}`}
          aria-expanded={isExpanded}
          onClick={() => knowledge.toggleExpanded(id)}
        >
          <ChevronRight size={14} />
        </IconButton>
      ) : (
        <FileText size={14} aria-hidden="true" />
      )}
      <button
        type="button"
        className="pane-row"
        title={title}
        aria-current={isOpen}
        onClick={() => knowledge.openPage(id)}
      >
        <span className="pane-label">{title}</span>
        {archived && <small>Archived</small>}
      </button>
    </li>
  );
});
