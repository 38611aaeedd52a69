/*
 * Shows one saved integration as a list row with buttons to include, exclude or remove it. The
 * installation supplies the identity and the on/off state, and the package supplies the
 * description and origin. Both buttons send a change object through the same callback and alter
 * nothing here.
 */
import {BookOpen, Plug, Trash2} from "lucide-react";
import {Button, IconButton} from "#src/kit/controls.tsx";
import type {
  IntegrationInstallation,
  IntegrationOperation,
  IntegrationPackage,
} from "#src/lib/account/integrations/integration-client.ts";

export interface IntegrationRowProps {
  readonly installation: IntegrationInstallation;
  /**
   * When undefined, the description and source lines are left out, but the buttons still work
   * because they need only the installation's id.
   */
  readonly contents: IntegrationPackage | undefined;
  /**
   * May hold repeats. The row removes them before rendering because the text also serves as the
   * React key, and it shows the notes only while the installation is enabled.
   */
  readonly notes: readonly string[];
  readonly disabled: boolean;
  readonly onChange: (change: IntegrationOperation) => void;
}

/**
 * An empty path reads as "root" and the revision is cut to its first 10 characters. A package
 * without a source, or with one of another kind, gets the fixed text.
 */
const sourceText = ({source}: IntegrationPackage) =>
  source?.kind === "github"
    ? `${source.uri} / ${source.path || "root"} · ${source.revision.slice(0, 10)}`
    : "Explicit connection definition";

export function IntegrationRow({installation, contents, notes, disabled, onChange}: IntegrationRowProps) {
  const {id: installationId, name, kind, enabled} = installation;
  const Icon = kind === "skill" ? BookOpen : Plug;
  return (
    <li>
      <Icon size={20} aria-hidden="true" />
      <div className="settings-row-text">
        <strong>{name}</strong>
        <span>
          {kind === "skill" ? "Skill" : "MCP connection"} ·{" "}
          {enabled ? "Included when supported" : "Excluded from future runs"}
        </span>
        {contents?.description && <span>{contents.description}</span>}
        {contents && <span className="hint">{sourceText(contents)}</span>}
        {enabled && notes.length > 0 && (
          <details>
            <summary>Engine availability</summary>
            <ul>
              {[...new Set(notes)].map(note => (
                <li key={note}>{note}</li>
              ))}
            </ul>
          </details>
        )}
      </div>
      <Button
        disabled={disabled}
        onClick={() => onChange({operation: "enable", installationId, enabled: !enabled})}
      >
        {enabled ? "Exclude" : "Include"}
      </Button>
      <IconButton
        label={`Remove ${name}`}
        disabled={disabled}
        onClick={() => onChange({operation: "remove", installationId})}
      >
        <Trash2 size={16} />
      </IconButton>
    </li>
  );
}
