/** The parts that the model menu and the harness menu share. */
import {Check, ChevronDown, X} from "lucide-react";
import {type ComponentProps, type ReactNode, useEffect, useRef} from "react";
import {classNames} from "../kit/class-names.ts";
import {IconButton} from "../kit/controls.tsx";
import "./pickers.css";

type PickerTriggerProps = ComponentProps<"button"> & {icon: ReactNode; open: boolean};

export function PickerTrigger({icon, open, className, children, ...rest}: PickerTriggerProps) {
  return (
    <button
      type="button"
      className={classNames("picker-trigger", className)}
      aria-haspopup="dialog"
      aria-expanded={open}
      {...rest}
    >
      {icon}
      <span className="picker-trigger-label">{children}</span>
      <ChevronDown size={14} aria-hidden="true" />
    </button>
  );
}

interface PickerHeadingProps {
  readonly closeLabel: string;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

export function PickerHeading({closeLabel, onClose, children}: PickerHeadingProps) {
  return (
    <div className="picker-heading">
      <h2>{children}</h2>
      <IconButton label={closeLabel} onClick={onClose}>
        <X size={16} />
      </IconButton>
    </div>
  );
}

interface PickerOptionProps {
  readonly id: string;
  readonly icon: ReactNode;
  readonly name: string;
  readonly description: string;
  readonly badge?: ReactNode;
  readonly title?: string;
  /** Needed when only some of the list's options are mounted. */
  readonly position?: {readonly index: number; readonly count: number};
  readonly selected: boolean;
  /** The keyboard highlight. */
  readonly active: boolean;
  readonly disabled?: boolean;
  readonly onActivate: () => void;
  readonly onChoose: () => void;
}

/** A listbox option that never takes the focus: its owner points at it with `aria-activedescendant`. */
export function PickerOption(props: PickerOptionProps) {
  const {id, icon, name, description, badge, title, selected, active, disabled, onActivate, onChoose} = props;
  const {position} = props;
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (active) element.current?.scrollIntoView({block: "nearest"});
  }, [active]);
  return (
    // biome-ignore lint/a11y/useFocusableInteractive lint/a11y/useKeyWithClickEvents: the owner handles the keyboard
    <div
      ref={element}
      id={id}
      role="option"
      className={classNames("picker-option", active && "active")}
      title={title}
      aria-posinset={position && position.index + 1}
      aria-setsize={position?.count}
      aria-selected={selected}
      aria-disabled={disabled || undefined}
      onPointerMove={onActivate}
      onMouseDown={event => event.preventDefault()}
      onClick={onChoose}
    >
      {icon}
      <span className="picker-option-name">
        <strong>{name}</strong>
        {selected && <Check size={14} role="img" aria-label="Selected" />}
        {badge}
      </span>
      <small>{description}</small>
    </div>
  );
}
