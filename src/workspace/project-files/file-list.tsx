import {ChevronLeft, ChevronRight, File} from "lucide-react";
import {memo, useDeferredValue, useMemo, useState} from "react";
import {EmptyNote, IconButton} from "#src/kit/controls.tsx";
import {shallowEqual, useStore} from "#src/lib/state/use-store.ts";
import {findFiles} from "#src/lib/workspace/project-files/file-index.ts";
import type {RepositoryFiles} from "#src/lib/workspace/project-files/repository-files.ts";
import {formatFileSize} from "#src/lib/workspace/project-files/text-draft.ts";
import {PaneSearch} from "../pane/pane-parts.tsx";

/** Two spans, so that the folder is truncated before the file name. */
function FilePath({path}: {path: string}) {
  const nameStart = path.lastIndexOf("/") + 1;
  return (
    <span className="pane-label file-path">
      <span>{path.slice(0, nameStart)}</span>
      <span>{path.slice(nameStart)}</span>
    </span>
  );
}

export const FileList = memo(function FileList({files}: {files: RepositoryFiles}) {
  const {index, loading, editing, openPath} = useStore(
    files.state,
    ({index, loading, editing, draft}) => ({index, loading, editing, openPath: draft?.file?.path}),
    shallowEqual,
  );
  const [query, setQuery] = useState("");
  const [wantedPage, setPage] = useState(0);
  const shownQuery = useDeferredValue(query);
  const found = useMemo(() => findFiles(index, shownQuery, wantedPage), [index, shownQuery, wantedPage]);
  const {count, page, pages} = found;

  return (
    <nav className="pane-sidebar" aria-label="Repository files">
      <PaneSearch
        aria-label="Search project files"
        placeholder="Find a file…"
        value={query}
        onChange={event => {
          setQuery(event.target.value);
          setPage(0);
        }}
      />
      {/* The key resets the scroll position. */}
      <div key={page} className="pane-list">
        {found.files.map(({path, size}) => (
          <button
            key={path}
            type="button"
            className="pane-row"
            title={path}
            aria-label={`${path} ${formatFileSize(size)}`}
            aria-current={path === openPath}
            disabled={editing}
            onClick={() => path !== openPath && files.requestSelection({kind: "file", path})}
          >
            <File size={14} aria-hidden="true" />
            <FilePath path={path} /> <small>{formatFileSize(size)}</small>
          </button>
        ))}
        {count === 0 && (
          <EmptyNote compact>
            {loading ? "Loading files…" : shownQuery ? "No matching files." : "No files yet."}
          </EmptyNote>
        )}
      </div>
      <div className="pane-footer">
        <span className="pane-label">
          {count.toLocaleString()} files
          {pages > 1 && ` · ${(page + 1).toLocaleString()}/${pages.toLocaleString()}`}
        </span>
        <IconButton label="Previous page of files" disabled={page === 0} onClick={() => setPage(page - 1)}>
          <ChevronLeft size={15} />
        </IconButton>
        <IconButton
          label="Next page of files"
          disabled={page === pages - 1}
          onClick={() => setPage(page + 1)}
        >
          <ChevronRight size={15} />
        </IconButton>
      </div>
    </nav>
  );
});
