import {useState} from "react";
import {Notice, TextButton} from "#src/kit/controls.tsx";
import type {ImportNoticeContent} from "#src/lib/lobby/local-import/import-notice.ts";
import {compareText} from "#src/lib/text/compare-text.ts";
import {countText} from "#src/lib/text/text-limits.ts";
import "./import-notice.css";

/** How many items a line lists before it is expanded. */
const IMPORT_NOTICE_LINES = 5;

export interface ImportNoticeProps {
  /** The open project. */
  readonly roomId: string;
  readonly notice: ImportNoticeContent | null;
  readonly onDismiss: () => void;
}

/** The banner that lists what an import left out. */
export function ImportNotice({roomId, notice, onDismiss}: ImportNoticeProps) {
  if (notice?.roomId !== roomId) return null;
  const {withheld, contentWithheld, withheldUnlisted} = notice;
  const inHistory = withheld.filter(file => file.inHistory).map(({path}) => path);
  const leftOut = [...withheld.filter(file => !file.inHistory).map(({path}) => path), ...contentWithheld];
  if (contentWithheld.length > 0) leftOut.sort(compareText);
  const unlistedNoun = leftOut.length + inHistory.length > 0 ? "more credential file" : "credential file";

  return (
    <Notice banner className="import-notice" dismissLabel="Dismiss notice" onDismiss={onDismiss}>
      <ImportNoticeLine prefix="Left out of the copied files (credentials)" items={leftOut} />
      <ImportNoticeLine prefix="Copied with your Git history (credentials)" items={inHistory} />
      {withheldUnlisted > 0 && <p>{countText(withheldUnlisted, unlistedNoun)} withheld</p>}
      {notice.historyCaveat && (
        <p>Git history is copied as it is; a credential committed earlier stays in it.</p>
      )}
      <ImportNoticeLine
        prefix="Local changes not copied (files a Git filter changes, such as encrypted files)"
        items={notice.filteredNotCopied}
        hint="Commit them to include them."
      />
      <ImportNoticeLine prefix="Not copied (dependency and cache folders)" items={notice.foldersNotCopied} />
      <ImportNoticeLine prefix="Not copied (Git)" items={notice.gitNotCarried} />
      <ImportNoticeLine
        prefix="Conversations not copied (private keys)"
        items={notice.conversationsRejected}
      />
      {notice.github.map(line => (
        <p key={line}>{line}</p>
      ))}
    </Notice>
  );
}

interface ImportNoticeLineProps {
  readonly prefix: string;
  readonly items: readonly string[];
  readonly hint?: string;
}

function ImportNoticeLine({prefix, items, hint}: ImportNoticeLineProps) {
  const [isExpanded, setExpanded] = useState(false);
  if (items.length === 0) return null;
  const shown = isExpanded ? items : items.slice(0, IMPORT_NOTICE_LINES);
  return (
    <p>
      <strong>{prefix}:</strong> {shown.join(", ")}
      {shown.length < items.length && (
        <>
          {" "}
          <TextButton onClick={() => setExpanded(true)}>and {items.length - shown.length} more</TextButton>
        </>
      )}
      {hint && `. ${hint}`}
    </p>
  );
}
