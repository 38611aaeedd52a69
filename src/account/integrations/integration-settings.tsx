/*
 * Lets a user view, add, switch and remove saved skills and MCP connections, either for the
 * account or for the open project. The hook supplies the scope, list, preview and change state,
 * while this component adds only the form draft. To add something, the draft goes to
 * requestPreview, the resulting package is shown, and submit then installs it by its digest. The
 * rows send their changes through that same submit.
 */
import {RefreshCw} from "lucide-react";
import {useEffect, useRef, useState} from "react";
import {Button, EmptyNote, ErrorLine, Notice, StatusLine} from "#src/kit/controls.tsx";
import {SegmentedControl} from "#src/kit/segmented-control.tsx";
import {EMPTY_INTEGRATION_DRAFT, engineNotes} from "#src/lib/account/integrations/integration-client.ts";
import {useIntegrations} from "#src/lib/account/integrations/use-integrations.ts";
import {SettingsSection} from "../settings-section.tsx";
import {IntegrationForm, PackagePreview} from "./integration-form.tsx";
import {IntegrationRow} from "./integration-row.tsx";
import "./integrations.css";

/**
 * The personal entry has to stay first: without an open project the control is given slice(0, 1),
 * which leaves "Just me" as the one choice.
 */
const SCOPES = [
  {value: "user", label: "Just me"},
  {value: "workspace", label: "This project"},
] as const;

export interface IntegrationSettingsProps {
  /** The open project. Key the component by it and by the account. */
  readonly workspaceId?: string;
  /**
   * A missing or empty name is replaced by "this project" in the sharing hint.
   */
  readonly workspaceName?: string;
  /**
   * Matters only in project scope. Leaving it out counts as no permission there, so the rows are
   * disabled and the form is not rendered.
   */
  readonly canManageProject?: boolean;
}

/** The "Skills & tools" tab. */
export function IntegrationSettings({
  workspaceId,
  workspaceName,
  canManageProject,
}: IntegrationSettingsProps) {
  const integrations = useIntegrations(workspaceId);
  // The two flags cover different controls: busy disables refresh, the scope switch, retry and the
  // preview's Cancel, while locked disables the rows, the form and Save. Retry must not depend on
  // locked, or a failed change that locks the list could not be repeated.
  const {scope, list, preview, busy, locked, error, retry} = integrations;
  // Kept here and not in the form, so the typed text survives while the form is not rendered, for
  // example after switching to a project the user cannot manage.
  const [draft, setDraft] = useState(EMPTY_INTEGRATION_DRAFT);
  const isPersonal = scope === "user";
  const canChange = isPersonal || canManageProject;

  // A failed change disables the whole list. This row and the reason above it are often below the visible part.
  const retryRow = useRef<HTMLDivElement>(null);
  // Effects run after the DOM is updated, so a row that appears together with the error is already
  // there to scroll to. An error without a retry has no row, hence the optional call. "nearest"
  // moves the page no further than needed, and not at all if the row is in view.
  useEffect(() => {
    if (error) retryRow.current?.scrollIntoView({block: "nearest"});
  }, [error]);

  const refreshButton = (
    <Button disabled={busy} onClick={integrations.refresh}>
      <RefreshCw size={14} />
      Refresh
    </Button>
  );

  // The loading line needs a missing list, so a refresh that keeps the old list leaves its rows on
  // screen without it. The empty note needs a list with no entries, so it does not show before
  // loading ends. Each row finds its package by digest, which lets installations with the same
  // digest share one.
  return (
    <SettingsSection title="Skills & tools" aside={refreshButton}>
      <p className="settings-text">Save skills and MCP connections for your account or project.</p>
      <Notice role="note">
        <strong>Saved, not active yet.</strong> OpenCode, Pi, Claude Code and Codex do not load these
        installations yet. Saving an MCP connection never starts it.
      </Notice>
      <fieldset className="integration-scope" disabled={busy}>
        <strong aria-hidden="true">Save for</strong>
        <SegmentedControl
          label="Save for"
          options={workspaceId ? SCOPES : SCOPES.slice(0, 1)}
          value={scope}
          onChange={integrations.switchScope}
        />
        <p className="hint">
          {isPersonal
            ? "Personal installations belong to this account. They are not shared with teammates."
            : `Shared with ${workspaceName || "this project"}. Only the project owner can make changes.`}
        </p>
      </fieldset>
      {busy && !list && <StatusLine kind="busy">Loading saved integrations…</StatusLine>}
      {list?.installations.length === 0 && (
        <EmptyNote>
          No skills or tools saved {isPersonal ? "for your account" : "for this project"}.
        </EmptyNote>
      )}
      {list && list.installations.length > 0 && (
        <ul className="settings-list integration-list small-buttons" aria-label="Saved skills and tools">
          {list.installations.map(installation => (
            <IntegrationRow
              key={installation.id}
              installation={installation}
              contents={list.packages.find(({digest}) => digest === installation.packageDigest)}
              notes={engineNotes(integrations.compatibility, installation.id)}
              disabled={locked || !canChange}
              onChange={integrations.submit}
            />
          ))}
        </ul>
      )}
      {list && canChange && (
        <IntegrationForm
          draft={draft}
          busy={busy}
          disabled={locked}
          onEdit={changes => {
            // Lays the partial change over the current draft. The outcome is cleared with it
            // because a preview prepared from the earlier text would no longer match the form.
            setDraft({...draft, ...changes});
            integrations.clearOutcome();
          }}
          onPreview={() => integrations.requestPreview(draft)}
        />
      )}
      {preview && (
        <PackagePreview
          preview={preview}
          busy={busy}
          locked={locked}
          onSave={() =>
            integrations.submit({operation: "install", packageDigest: preview.package.digest, enabled: true})
          }
          onCancel={integrations.clearOutcome}
        />
      )}
      {error && <ErrorLine>{error}</ErrorLine>}
      {retry && (
        <div ref={retryRow} className="settings-actions">
          <Button disabled={busy} onClick={retry}>
            Retry the same change
          </Button>
        </div>
      )}
      <StatusLine>{integrations.status}</StatusLine>
      <p className="hint">
        Your saved setup stays with this account or project. Current and future runs stay unchanged until
        engine loading is available.
      </p>
    </SettingsSection>
  );
}
