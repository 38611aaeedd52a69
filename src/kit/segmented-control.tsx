import {type KeyboardEvent, type ReactNode, useRef} from "react";
import "./segmented-control.css";

export interface SegmentedOption<Value extends string> {
  readonly value: Value;
  readonly label: string;
  readonly icon?: ReactNode;
  readonly disabled?: boolean;
  /** The id of the panel that a tab shows. */
  readonly controls?: string;
}

export interface SegmentedControlProps<Value extends string> {
  readonly options: readonly SegmentedOption<Value>[];
  readonly value: Value;
  readonly onChange: (value: Value) => void;
  readonly label: string;
  readonly kind?: "radio" | "tabs";
}

/** A few choices of which exactly one holds: one stop of the Tab key, the arrows move. */
export function SegmentedControl<Value extends string>({
  options,
  value,
  onChange,
  label,
  kind = "radio",
}: SegmentedControlProps<Value>) {
  const row = useRef<HTMLDivElement>(null);
  const enabled = options.filter(option => !option.disabled);
  const tabStop = enabled.find(option => option.value === value) ?? enabled[0];

  const keyDown = (event: KeyboardEvent) => {
    const target = optionForKey(event.key, enabled, value);
    if (!target) return;
    event.preventDefault();
    onChange(target.value);
    row.current?.querySelectorAll("button")[options.indexOf(target)]?.focus();
  };

  return (
    // biome-ignore lint/a11y: both roles take a name and keys
    <div
      ref={row}
      className="segmented-control"
      role={kind === "tabs" ? "tablist" : "radiogroup"}
      aria-label={label}
      onKeyDown={keyDown}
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
            tabIndex={option === tabStop ? 0 : -1}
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

function optionForKey<Value extends string>(
  key: string,
  enabled: readonly SegmentedOption<Value>[],
  value: Value,
): SegmentedOption<Value> | undefined {
  const index = enabled.findIndex(option => option.value === value);
  if (key === "ArrowRight") return enabled[(index + 1) % enabled.length];
  if (key === "ArrowLeft") return enabled.at((index - 1) % enabled.length);
  if (key === "Home") return enabled[0];
  return key === "End" ? enabled.at(-1) : undefined;
}
