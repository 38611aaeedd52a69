/*
 * Assembles the personal tab from the avatar chooser, the cursor and workspace preferences, smart
 * routing and the setup card. The cursor and workspace groups share one preferences object: a
 * control sends its changed key up to save, which merges it and stores the whole object, and the
 * new value comes back down as a prop. The avatar takes another path, through the account and
 * onUpdate.
 */
import {Check} from "lucide-react";
import {type ReactNode, useId, useState} from "react";
import {Button} from "#src/kit/controls.tsx";
import {SegmentedControl} from "#src/kit/segmented-control.tsx";
import {CURSOR_STYLE_LABELS} from "#src/lib/account/setup-card.ts";
import {personalCursorCssDefault} from "#src/lib/people/personal/personal-cursor.ts";
import {
  DEFAULT_PERSONAL_CUSTOMIZATION,
  EDITOR_FONT_SIZES,
  type PersonalCustomization,
  savePersonalCustomization,
  usePersonalCustomization,
} from "#src/lib/people/personal/personal-customization.ts";
import {SmartRoutingSetting} from "#src/models/routing/smart-routing-setting.tsx";
import {SettingsSection} from "../settings-section.tsx";
import {AvatarChooser, type AvatarChooserProps} from "./avatar-chooser.tsx";
import {CodeSample} from "./code-sample.tsx";
import {SetupCardSettings} from "./setup-card-settings.tsx";
import "./personal-settings.css";

/**
 * The const assertion keeps the three values as literal types, so they can index the label table
 * and be stored as a cursor style without a cast.
 */
const CURSOR_STYLES = (["tobble", "arrow", "system"] as const).map(value => ({
  value,
  label: CURSOR_STYLE_LABELS[value],
}));

/**
 * Each value is at once the key, the swatch color and the stored setting. The selected one is
 * found by exact string comparison, so a saved color that is not listed here, or is written in
 * capitals, leaves every swatch unmarked.
 */
const CURSOR_COLORS = [
  {name: "Burgundy", value: "#400000"},
  {name: "Blue", value: "#3559b7"},
  {name: "Forest", value: "#33735b"},
  {name: "Violet", value: "#8752a1"},
  {name: "Terracotta", value: "#bd523b"},
  {name: "Graphite", value: "#353535"},
];

/**
 * The const assertion keeps 16, 24 and 32 as literal types, so SizeSelect hands back one of them
 * and not just some number.
 */
const CURSOR_SIZES = [
  {value: 16, label: "Small"},
  {value: 24, label: "Medium"},
  {value: 32, label: "Large"},
] as const;

/**
 * Derived from the list of editor sizes, so a size added there appears in the menu without a
 * change here; 14 would read "14px".
 */
const TEXT_SIZES = EDITOR_FONT_SIZES.map(value => ({value, label: `${value}px`}));

/** The account's avatar, then this device's preferences, which are saved as they change. Key it by account. */
export function PersonalSettings({account, onUpdate}: AvatarChooserProps) {
  const accountId = account.user.id;
  const preferences = usePersonalCustomization(accountId);
  // Starts as an explanation and is replaced by the outcome of each save. The text is shown in the
  // workspace section, also when the change came from the cursor section.
  const [feedback, setFeedback] = useState(
    "These preferences are personal. Your teammates keep their own setup.",
  );

  // Lays the changed keys over the current preferences and saves the complete object, so
  // {lineWrap: false} keeps the cursor and font settings. A result that is not persistent is
  // reported as applied for now, because the browser did not store it.
  const save = (changes: Partial<PersonalCustomization>) => {
    const {persistent} = savePersonalCustomization(accountId, {...preferences, ...changes});
    setFeedback(
      persistent ? "Saved on this device." : "Applied for now. This browser could not save your preferences.",
    );
  };

  return (
    <>
      <AvatarChooser account={account} onUpdate={onUpdate} />
      <CursorSettings preferences={preferences} onChange={save} />
      <WorkspaceSettings preferences={preferences} onChange={save} feedback={feedback} />
      <section className="settings-section smart-routing-section" aria-label="Smart routing">
        <SmartRoutingSetting accountId={accountId} />
      </section>
      <SetupCardSettings accountId={accountId} />
    </>
  );
}

interface PreferenceProps {
  readonly preferences: PersonalCustomization;
  /**
   * Takes only the keys that changed; the merge with the other preferences happens in the parent's
   * save.
   */
  readonly onChange: (changes: Partial<PersonalCustomization>) => void;
}

/**
 * The color and size controls are hidden for the system cursor, but their values stay in the
 * preferences and return when another style is picked. The box at the bottom uses the cursor
 * computed from the current preferences, so a change can be tried at once.
 */
function CursorSettings({preferences, onChange}: PreferenceProps) {
  return (
    <SettingsSection title="Your cursor" aside="Only changes your view">
      <div className="cursor-controls">
        <SegmentedControl
          kind="toggles"
          label="Cursor style"
          options={CURSOR_STYLES}
          value={preferences.cursorStyle}
          onChange={cursorStyle => onChange({cursorStyle})}
        />
        {preferences.cursorStyle !== "system" && (
          <>
            <fieldset className="cursor-colors" aria-label="Cursor color">
              {CURSOR_COLORS.map(({name, value}) => (
                <button
                  key={value}
                  type="button"
                  aria-label={`${name} cursor`}
                  title={name}
                  aria-pressed={value === preferences.cursorColor}
                  style={{"--swatch": value}}
                  onClick={() => onChange({cursorColor: value})}
                >
                  {value === preferences.cursorColor && <Check size={14} strokeWidth={3} />}
                </button>
              ))}
            </fieldset>
            <SizeSelect
              label="Cursor size"
              options={CURSOR_SIZES}
              value={preferences.cursorSize}
              onChange={cursorSize => onChange({cursorSize})}
            />
          </>
        )}
      </div>
      <div
        className="settings-well cursor-playground"
        style={{cursor: personalCursorCssDefault(preferences)}}
      >
        Move your cursor here to try it.
        <p className="hint">Text fields keep their text cursor.</p>
      </div>
    </SettingsSection>
  );
}

function WorkspaceSettings({preferences, onChange, feedback}: PreferenceProps & {readonly feedback: string}) {
  // Unticking the box stores "system" and not a setting that forces motion on, so a reduced motion
  // preference of the device still applies. The description below the box changes with this flag.
  const isMotionReduced = preferences.reducedMotion === "reduce";
  // Reset sends the whole set of defaults through the same onChange, so it overwrites the cursor
  // preferences too, not only those in this section. The feedback line has the status role, which
  // lets screen readers announce the result of a save without moving the focus.
  return (
    <SettingsSection title="Your workspace" aside="Saved on this device">
      <SizeSelect
        label="Editor text size"
        options={TEXT_SIZES}
        value={preferences.editorFontSize}
        onChange={editorFontSize => onChange({editorFontSize})}
      />
      <CodeSample
        label="Editor text preview"
        variable="party"
        style={{fontSize: preferences.editorFontSize}}
      />
      <Checkbox
        label="Wrap long lines"
        checked={preferences.lineWrap}
        onChange={lineWrap => onChange({lineWrap})}
      >
        Keep code in view without scrolling sideways.
      </Checkbox>
      <Checkbox
        label="Show collaborator cursors"
        checked={preferences.showRemotePointers}
        onChange={showRemotePointers => onChange({showRemotePointers})}
      >
        See where people are working. Your own presence stays visible to them.
      </Checkbox>
      <Checkbox
        label="Reduce motion"
        checked={isMotionReduced}
        onChange={checked => onChange({reducedMotion: checked ? "reduce" : "system"})}
      >
        {isMotionReduced
          ? "Use still indicators and fewer transitions."
          : "Your system’s reduced motion preference is respected."}
      </Checkbox>
      <div className="settings-actions">
        <Button onClick={() => onChange(DEFAULT_PERSONAL_CUSTOMIZATION)}>Reset device preferences</Button>
      </div>
      <p className="hint" role="status">
        {feedback}
      </p>
    </SettingsSection>
  );
}

/**
 * Generic over the number type, so a caller with literal options gets the same literals back in
 * onChange.
 */
interface SizeSelectProps<Size extends number> {
  readonly label: string;
  readonly options: readonly {readonly value: Size; readonly label: string}[];
  readonly value: Size;
  readonly onChange: (value: Size) => void;
}

/**
 * Finds the choice by its position because the DOM value of a select is a string: picking the
 * second cursor size gives index 1 and so the number 24. With nothing selected the index is -1,
 * the lookup yields undefined, and the current value is sent again.
 */
function SizeSelect<Size extends number>({label, options, value, onChange}: SizeSelectProps<Size>) {
  const id = useId();
  return (
    <div className="size-select">
      <label htmlFor={id}>{label}</label>
      <select
        id={id}
        value={value}
        onChange={event => onChange(options[event.target.selectedIndex]?.value ?? value)}
      >
        {options.map(option => (
          <option key={option.value} value={option.value}>
            {option.label}
          </option>
        ))}
      </select>
    </div>
  );
}

interface CheckboxProps {
  readonly label: string;
  readonly checked: boolean;
  readonly onChange: (checked: boolean) => void;
  /** The description. */
  readonly children: ReactNode;
}

/**
 * Holds no state of its own: the box shows the checked prop, and a click only reports the wanted
 * value, so it stays as it was if the parent does not pass the new one back.
 */
function Checkbox({label, checked, onChange, children}: CheckboxProps) {
  // One generated id ties the box to its label and, with the "-hint" suffix, to its description
  // for screen readers. It differs for each instance, which matters because several checkboxes are
  // on the page together.
  const id = useId();
  return (
    <div className="checkbox-setting">
      <input
        id={id}
        type="checkbox"
        aria-describedby={`${id}-hint`}
        checked={checked}
        onChange={event => onChange(event.target.checked)}
      />
      <label htmlFor={id}>{label}</label>
      <p id={`${id}-hint`} className="hint">
        {children}
      </p>
    </div>
  );
}
