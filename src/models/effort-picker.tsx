import {RotateCw} from "lucide-react";
import {useId} from "react";
import {IconButton} from "../kit/controls.tsx";
import {EFFORT_LABELS, type EffortChoice} from "../lib/models/effort/effort-levels.ts";
import {
  effortUnavailableReason,
  type HarnessOptions,
  replaceEffortDefault,
} from "../lib/models/effort/effort-options.ts";
import {harnessWording} from "../lib/models/harness/harness-catalog.ts";
import "./pickers.css";

export interface EffortPickerProps {
  readonly value: EffortChoice;
  readonly capabilities: HarnessOptions | undefined;
  readonly loading?: boolean;
  readonly error?: string | undefined;
  /** The name of the choice "default". */
  readonly defaultLabel?: string;
  readonly onChange: (choice: EffortChoice) => void;
  readonly onRetry?: () => void;
}

export function EffortPicker(props: EffortPickerProps) {
  const {value, capabilities, loading = false, error, defaultLabel, onChange, onRetry} = props;
  const descriptionId = useId();
  const levels = capabilities?.available && !loading && !error ? capabilities.effort.choices : [];
  const offered: readonly EffortChoice[] = ["default", ...levels];
  const isInvalid = !offered.includes(value);

  const explanation = loading
    ? "Checking effort options…"
    : error ||
      effortUnavailableReason(value, capabilities) ||
      capabilities?.effort.disabledReason ||
      "Reasoning effort for your next request. Higher settings can take longer.";
  const description = replaceEffortDefault(harnessWording(explanation), defaultLabel);

  return (
    <div className="effort-picker">
      <select
        aria-label="Reasoning effort"
        aria-describedby={descriptionId}
        aria-busy={loading}
        aria-invalid={isInvalid && !loading}
        title={description}
        value={value}
        onChange={event => {
          const choice = offered.find(candidate => candidate === event.target.value);
          if (choice) onChange(choice);
        }}
      >
        <option value="default">{defaultLabel || EFFORT_LABELS.default}</option>
        {isInvalid && (
          <option value={value} disabled>
            {`${EFFORT_LABELS[value]} — ${loading ? "checking" : "unavailable"}`}
          </option>
        )}
        {levels.map(level => (
          <option key={level} value={level}>
            {EFFORT_LABELS[level]}
          </option>
        ))}
      </select>
      {error && onRetry && (
        <IconButton label="Retry loading effort options" title="Retry effort options" onClick={onRetry}>
          <RotateCw size={15} />
        </IconButton>
      )}
      <small id={descriptionId}>{description}</small>
    </div>
  );
}
