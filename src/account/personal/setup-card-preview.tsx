import {useEffect, useRef} from "react";
import {Button} from "#src/kit/controls.tsx";
import {type SetupCard, setupCardChanges} from "#src/lib/account/setup-card.ts";
import {
  DEFAULT_CURSOR_SVG,
  personalCursorCssDefault,
  svgCursorCss,
} from "#src/lib/people/personal/personal-cursor.ts";
import type {PersonalCustomization} from "#src/lib/people/personal/personal-customization.ts";
import {countText} from "#src/lib/text/text-limits.ts";
import {CodeSample} from "./code-sample.tsx";

/** Explicit, because the document's cursor may be the user's own rather than the default. */
const SETUP_CARD_DEFAULT_CURSOR = svgCursorCss(DEFAULT_CURSOR_SVG);

export interface SetupCardPreviewProps {
  readonly current: PersonalCustomization;
  readonly card: SetupCard;
  readonly onApply: () => void;
  readonly onCancel: () => void;
}

export function SetupCardPreview({current, card, onApply, onCancel}: SetupCardPreviewProps) {
  const region = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every newly previewed card takes the focus
  useEffect(() => region.current?.focus(), [card]);

  const {preferences} = card;
  const rows = setupCardChanges(current, card);
  const changedCount = rows.filter(row => row.changed).length;
  return (
    <section
      ref={region}
      className="settings-stack setup-preview"
      aria-label="Setup card preview"
      tabIndex={-1}
    >
      <table>
        <caption>
          {changedCount > 0
            ? `${countText(changedCount, "preference")} will change`
            : "This card matches your current setup"}
        </caption>
        <thead>
          <tr>
            <th scope="col">Preference</th>
            <th scope="col">Now</th>
            <th scope="col">From card</th>
          </tr>
        </thead>
        <tbody>
          {rows.map(({key, label, before, after, changed}) => (
            <tr key={key}>
              <th scope="row">{label}</th>
              <td>{before}</td>
              <td>{changed ? <mark>{after}</mark> : after}</td>
            </tr>
          ))}
        </tbody>
      </table>
      <CodeSample
        label="Imported editor and cursor preview"
        variable="hello"
        style={{
          fontSize: preferences.editorFontSize,
          whiteSpace: preferences.lineWrap ? "pre-wrap" : "pre",
          cursor: personalCursorCssDefault(preferences) ?? SETUP_CARD_DEFAULT_CURSOR,
        }}
      />
      <div className="settings-actions">
        <Button kind="primary" disabled={changedCount === 0} onClick={onApply}>
          Apply setup
        </Button>
        <Button onClick={onCancel}>Cancel preview</Button>
      </div>
    </section>
  );
}
