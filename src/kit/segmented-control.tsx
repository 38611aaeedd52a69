import type {ReactNode} from "react";
import {useRovingFocus} from "./hooks/use-roving-focus.ts";
import "./segmented-control.css";

export interface SegmentedOption<Value extends string> {
  readonly value: Value;
  readonly label: string;
  readonly icon?: ReactNode;
  readonly disabled?: boolean;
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
  readonly kind?: "radio" | "tabs";
}

/** A row of mutually exclusive buttons, as a radio group or a tab list. Selection follows the focus. */
export function SegmentedControl<Value extends string>({
  options,
  value,
  onChange,
  label,
  kind = "radio",
}: SegmentedControlProps<Value>) {
  const roving = useRovingFocus({
    ids: options.filter(option => !option.disabled).map(option => option.value),
    activeId: value,
    orientation: "horizontal",
    onMove: onChange,
  });

  return (
    // biome-ignore lint/a11y: the role is computed, and both values support a label and key handlers
    <div
      className="segmented-control"
      role={kind === "tabs" ? "tablist" : "radiogroup"}
      aria-label={label}
      onKeyDown={roving.onKeyDown}
    >
      {options.map(option => {
        const isCurrent = option.value === value;
        const role =
          kind === "tabs"
            ? {role: "tab", "aria-selected": isCurrent, "aria-controls": option.controls}
            : {role: "radio", "aria-checked": isCurrent};
        return (
          <button
            key={option.value}
            type="button"
            {...role}
            {...roving.itemProps(option.value)}
            id={option.id}
            disabled={option.disabled}
            onClick={() => !isCurrent && onChange(option.value)}
          >
            {option.icon}
            {option.label}
          </button>
        );
      })}
    </div>
  );
}
