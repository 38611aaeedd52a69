import type {ReactNode} from "react";
import {useRovingFocus} from "./hooks/use-roving-focus.ts";
import "./segmented-control.css";

const GROUP_ROLES = {radio: "radiogroup", tabs: "tablist", toggles: "group"} as const;

export interface SegmentedOption<Value extends string> {
  readonly value: Value;
  readonly label: string;
  readonly icon?: ReactNode;
  readonly disabled?: boolean;
  /** Shows an attention dot after the label. */
  readonly marked?: boolean;
  /** The button's id, for a tab panel's `aria-labelledby`. */
  readonly id?: string;
  /** The id of the tab's panel. */
  readonly controls?: string;
}

export interface SegmentedControlProps<Value extends string> {
  readonly options: readonly SegmentedOption<Value>[];
  readonly value: Value;
  readonly onChange: (value: Value) => void;
  readonly label: string;
  readonly kind?: keyof typeof GROUP_ROLES;
  /** Also calls `onChange` for a click on the current option. */
  readonly reselectable?: boolean;
}

/** A row of mutually exclusive buttons, as radios, tabs or toggle buttons. Selection follows the focus. */
export function SegmentedControl<Value extends string>({
  options,
  value,
  onChange,
  label,
  kind = "radio",
  reselectable = false,
}: SegmentedControlProps<Value>) {
  const roving = useRovingFocus({
    ids: options.filter(option => !option.disabled).map(option => option.value),
    activeId: value,
    orientation: "horizontal",
    onMove: onChange,
  });

  return (
    // biome-ignore lint/a11y: the role is computed, and all values support a label and key handlers
    <div
      className="segmented-control"
      role={GROUP_ROLES[kind]}
      aria-label={label}
      onKeyDown={roving.onKeyDown}
    >
      {options.map(option => {
        const isCurrent = option.value === value;
        const role = {
          radio: {role: "radio", "aria-checked": isCurrent},
          tabs: {role: "tab", "aria-selected": isCurrent, "aria-controls": option.controls},
          toggles: {"aria-pressed": isCurrent},
        }[kind];
        return (
          <button
            key={option.value}
            type="button"
            {...role}
            {...roving.itemProps(option.value)}
            id={option.id}
            disabled={option.disabled}
            onClick={() => (reselectable || !isCurrent) && onChange(option.value)}
          >
            {option.icon}
            {option.label}
            {option.marked && <i className="segmented-mark" />}
          </button>
        );
      })}
    </div>
  );
}
