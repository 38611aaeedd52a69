/*
 * Holds the two controlled halves of adding an integration: a form that edits a draft, and a panel
 * that shows the prepared package before it is saved. Neither keeps the draft or the preview in
 * its own state. Edits leave as partial changes and button presses as plain callbacks, so the
 * parent decides what follows. The draft's type picks the fields on screen, and switching it sends
 * only the new type, leaving the text of the hidden fields to the parent.
 */
import {useEffect, useRef} from "react";
import {Button, Field} from "#src/kit/controls.tsx";
import {SegmentedControl} from "#src/kit/segmented-control.tsx";
import type {IntegrationDraft, IntegrationPreview} from "#src/lib/account/integrations/integration-client.ts";
import {countText} from "#src/lib/text/text-limits.ts";

const TYPES = [
  {value: "skill", label: "GitHub skill"},
  {value: "mcp", label: "MCP connection"},
] as const;

export interface IntegrationFormProps {
  readonly draft: IntegrationDraft;
  /**
   * Goes to the preview button alone, for its "Preparing…" label. What blocks the other controls
   * is disabled, which reaches them through the fieldset; the summary sits outside it, so the
   * section can still be opened.
   */
  readonly busy: boolean;
  readonly disabled: boolean;
  /**
   * Receives only the keys that changed, so the parent has to merge them into the draft it holds.
   */
  readonly onEdit: (changes: Partial<IntegrationDraft>) => void;
  readonly onPreview: () => void;
}

export function IntegrationForm({draft, busy, disabled, onEdit, onPreview}: IntegrationFormProps) {
  // Ties a text field to one key of the draft. The type key is excluded because it takes one of
  // two fixed values and is set through the segmented control.
  const bind = (name: Exclude<keyof IntegrationDraft, "type">) => ({
    autoComplete: "off",
    value: draft[name],
    // The computed key makes a change with a single entry: typing "docs" under Name sends {name:
    // "docs"} and leaves the rest of the draft alone.
    onValue: (value: string) => onEdit({[name]: value}),
  });
  return (
    <details>
      <summary>Add a skill or tool</summary>
      <fieldset className="settings-stack settings-well" disabled={disabled}>
        <SegmentedControl
          label="Integration type"
          options={TYPES}
          value={draft.type}
          onChange={type => onEdit({type})}
        />
        {draft.type === "skill" ? (
          <>
            <Field
              label="Repository URL"
              placeholder="https://github.com/owner/repository"
              {...bind("repository")}
            />
            <Field label="Skill directory" placeholder="skills/my-skill" {...bind("path")} />
            <Field
              label="Commit"
              placeholder="Full 40-character commit"
              maxLength={40}
              spellCheck={false}
              {...bind("revision")}
            />
            <p className="hint">
              Choose a public repository and one SKILL.md directory. Updating means reviewing a new commit;
              installed skills do not update themselves.
            </p>
          </>
        ) : (
          <>
            <Field label="Name" placeholder="docs-search" maxLength={64} {...bind("name")} />
            <Field
              label="Description"
              placeholder="What this connection does"
              maxLength={1024}
              {...bind("description")}
            />
            <Field
              className="settings-code"
              label="Connection definition"
              rows={7}
              maxLength={16_000}
              spellCheck={false}
              {...bind("definition")}
            />
            <p className="hint">
              Use HTTPS or an explicit process command with arguments. Credentials use existing host-managed
              secret references; never paste API keys into this definition. Connections start only in a
              supported, approved runtime.
            </p>
          </>
        )}
        <div className="settings-actions">
          <Button busy={busy && "Preparing…"} onClick={onPreview}>
            Preview setup
          </Button>
        </div>
      </fieldset>
    </details>
  );
}

export interface PackagePreviewProps {
  readonly preview: IntegrationPreview;
  readonly busy: boolean;
  /**
   * Blocks Save only. Cancel looks at busy instead, so a preview can still be dismissed while
   * changes are locked but no work is running.
   */
  readonly locked: boolean;
  readonly onSave: () => void;
  readonly onCancel: () => void;
}

/**
 * A non-empty skill text is shown as it is; otherwise the connection definition is printed as JSON
 * with two-space indentation. The hint depends on whether the package has files, and the label of
 * the save button on its kind.
 */
export function PackagePreview({preview, busy, locked, onSave, onCancel}: PackagePreviewProps) {
  const {name, description, kind, files, mcp} = preview.package;
  // Target of the focus call below, which runs once per mount. A section cannot take focus by
  // default; its tabIndex of -1 allows that from script while keeping it out of the Tab order.
  const region = useRef<HTMLElement>(null);
  // The button that requested it lost the focus when it was disabled.
  useEffect(() => region.current?.focus(), []);
  return (
    <section ref={region} className="settings-stack package-preview" aria-label={name} tabIndex={-1}>
      <div>
        <h4>{name}</h4>
        <p className="settings-text">{description}</p>
        <p className="hint">
          {files.length > 0
            ? `${countText(files.length, "file")} from the pinned commit.`
            : "This saves the connection without starting it."}
        </p>
      </div>
      <details>
        <summary>Review contents</summary>
        <pre className="settings-well">{preview.skillText || JSON.stringify(mcp, null, 2)}</pre>
        {files.map(({path, bytes}) => (
          <p key={path} className="hint">
            {path} · {bytes} bytes
          </p>
        ))}
      </details>
      <div className="settings-actions">
        <Button kind="primary" disabled={locked} onClick={onSave}>
          Save {kind === "skill" ? "skill" : "connection"}
        </Button>
        <Button disabled={busy} onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </section>
  );
}
