import {Folder} from "lucide-react";
import {useState} from "react";
import type {TobbleFolderFreshness} from "#shared/bridge/tobble.ts";
import {Notice, Spinner, TextButton} from "#src/kit/controls.tsx";
import {shieldFromPresses} from "#src/kit/press-shield.ts";
import type {RowOffer} from "#src/lib/lobby/local-import/controller/imports-state.ts";
import type {ImportRowState, RowAction} from "#src/lib/lobby/local-import/controller/row-state.ts";
import type {LocalImportsController} from "#src/lib/lobby/local-import/controller/use-local-project-imports.ts";
import type {ImportStageName} from "#src/lib/lobby/local-import/import-stages.ts";
import {type FolderRow, freshnessText, lastUsedText} from "#src/lib/lobby/local-projects/folder-rows.ts";
import {serverUrl} from "#src/lib/service/addresses.ts";
import {ToolMark} from "#src/models/tool-mark.tsx";

/** The installer that a desktop app too old to import links to. */
const UPDATE_DOWNLOAD = {url: import.meta.env.VITE_UPDATE_DOWNLOAD_URL || `${serverUrl}/download`};

const ROW_ACTION_LABELS: Record<RowAction, string> = {
  import: "Import",
  connect: "Connect",
  open: "Open",
  update: "Update to import",
  wait: "",
};

const CANCEL_LABELS: Partial<Record<ImportStageName, string>> = {
  converting: "Cancel conversion",
  connecting: "Cancel connecting",
  "waiting-for-github": "Cancel connecting",
};

function offerOf(state: ImportRowState): RowOffer | undefined {
  if (state.kind === "busy") return state.offer;
  return state.kind === "idle" && state.action !== "update" && state.action !== "wait"
    ? state.action
    : undefined;
}

export const isStartableRow = (state: ImportRowState): boolean =>
  state.kind === "error" || (state.kind === "idle" && offerOf(state) !== undefined);

export interface LocalProjectRowProps extends FolderRow {
  readonly index: number;
  readonly imports: LocalImportsController;
  /** An import is running or the folder dialog is open. */
  readonly locked: boolean;
  readonly freshness: TobbleFolderFreshness | undefined;
}

export function LocalProjectRow(props: LocalProjectRowProps) {
  const {name, checkout, index, imports, locked, freshness} = props;
  const {id, path, available} = checkout;
  const state = imports.rowState(path, checkout);
  const idle = state.kind === "idle" ? state : undefined;
  const busy = state.kind === "busy" ? state : undefined;
  const canConnect = idle?.connectable || (idle?.reconnectable && freshness?.reason === "auth");
  const errorId = `local-project-error-${index}`;

  // An error row keeps the label of the action that failed.
  const [lastOffer, setLastOffer] = useState<RowOffer>("import");
  const offer = offerOf(state) ?? lastOffer;
  if (offer !== lastOffer) setLastOffer(offer);

  const content = (
    <>
      <FolderSummary {...props} state={state} />
      <span className="local-project-action">
        {busy && <Spinner />}
        {busy?.label ?? ROW_ACTION_LABELS[idle?.action ?? offer]}
      </span>
    </>
  );

  return (
    <li className="local-project">
      <div className="local-project-line">
        {idle?.action === "update" ? (
          <a className="local-project-main" href={UPDATE_DOWNLOAD.url} target="_blank" rel="noreferrer">
            {content}
          </a>
        ) : (
          <button
            type="button"
            className="local-project-main"
            // "Import" becomes "Connect" when GitHub can be reached after all.
            ref={offer === "connect" ? shieldFromPresses : undefined}
            data-path={path}
            disabled={locked || !available || idle?.action === "wait"}
            aria-busy={busy !== undefined}
            aria-describedby={state.kind === "error" ? errorId : undefined}
            onClick={() => (id ? imports.start(checkout) : imports.retry(path))}
          >
            {content}
          </button>
        )}
        {busy?.cancellable && (
          <TextButton
            aria-label={`${CANCEL_LABELS[busy.stage] ?? "Cancel copying"} ${name}`}
            onClick={() => imports.cancel(path)}
          >
            Cancel
          </TextButton>
        )}
        {busy?.openable && (
          <TextButton aria-label={`Open now, ${name}`} onClick={() => imports.openNow(path)}>
            Open now
          </TextButton>
        )}
        {id && canConnect && (
          <TextButton
            aria-label={`Connect ${name}`}
            ref={shieldFromPresses}
            disabled={locked}
            onClick={() => imports.connect(checkout)}
          >
            Connect
          </TextButton>
        )}
        {id && idle?.convertible && (
          <TextButton
            aria-label={`Convert ${name}`}
            disabled={locked || !available}
            onClick={() => imports.convert(checkout)}
          >
            Convert
          </TextButton>
        )}
      </div>
      {idle?.conversionNotice && <Notice>{idle.conversionNotice}</Notice>}
      {busy?.notice && <Notice>{busy.notice}</Notice>}
      {state.kind === "error" && (
        <Notice
          id={errorId}
          kind="error"
          action={
            state.retryable && (
              <TextButton disabled={locked} onClick={() => imports.retry(path)}>
                Try again
              </TextButton>
            )
          }
        >
          {state.message}
        </Notice>
      )}
    </li>
  );
}

function FolderSummary({
  name,
  checkout,
  freshness,
  state,
}: LocalProjectRowProps & {readonly state: ImportRowState}) {
  const {path, available, remote, sources, lastUsedAt} = checkout;
  const publishes =
    state.kind === "idle" && remote === "none" && (state.convertible || state.action === "connect");
  const lastUsed = lastUsedText(lastUsedAt, Date.now());
  const syncState = freshnessText(freshness);
  return (
    <>
      <span className="local-project-icon">
        <Folder size={18} aria-hidden="true" />
      </span>
      <span className="local-project-text">
        <span className="local-project-title">
          <strong>{name}</strong>
          <span className="local-project-meta">
            {sources.map(source => source !== "folder" && <ToolMark key={source} tool={source} size={12} />)}
            {syncState && <span className="local-project-freshness">{syncState}</span>}
            {lastUsed && <span>{lastUsed}</span>}
          </span>
        </span>
        <span className="local-project-path">
          <span title={path}>{path}</span>
          {!available && " · Folder unavailable"}
        </span>
        {publishes && (
          <span>
            {state.convertible ? "Convert" : "Connect"} creates a private GitHub repository in your account.
          </span>
        )}
      </span>
    </>
  );
}
