import {Check, Copy} from "lucide-react";
import {type ComponentProps, type ReactNode, useEffect, useId, useState} from "react";
import {copy} from "../lib/clipboard.ts";
import "./controls.css";

function classes(...names: (string | false | undefined)[]): string {
  return names.filter(Boolean).join(" ");
}

/** Shows that something is being waited for. The text beside it says what. */
export function Spinner() {
  return <span className="spinner" aria-hidden="true" />;
}

/** Text for screen readers alone. */
export function VisuallyHidden({children}: {children: ReactNode}) {
  return <span className="visually-hidden">{children}</span>;
}

export type ButtonProps = ComponentProps<"button"> & {
  /** `primary` for the one thing a screen is for; `danger` for what cannot be undone. */
  kind?: "primary" | "plain" | "danger";
  /** What the button is doing right now, as in "Saving…". It is disabled and keeps its size meanwhile. */
  busy?: string | false;
};

/** Icons of 16 px stand before or after its text. */
export function Button({kind = "plain", busy = false, className, disabled, children, ...rest}: ButtonProps) {
  return (
    <button
      type="button"
      className={classes("button", kind, className)}
      disabled={disabled || busy !== false}
      aria-busy={busy !== false}
      {...rest}
    >
      <span className="button-face">{children}</span>
      {busy !== false && (
        <span className="button-face">
          <Spinner />
          {busy}
        </span>
      )}
    </button>
  );
}

export type IconButtonProps = ComponentProps<"button"> & {
  label: string;
  /** The tooltip, when it says more than the label. */
  title?: string;
  busy?: boolean;
};

/** A button that is only its icon (15 to 18 px). */
export function IconButton({label, className, busy = false, disabled, children, ...rest}: IconButtonProps) {
  return (
    <button
      type="button"
      className={classes("icon-button", className)}
      aria-label={label}
      title={label}
      disabled={disabled || busy}
      aria-busy={busy}
      {...rest}
    >
      {busy ? <Spinner /> : children}
    </button>
  );
}

/** A quiet action inside or below a text. */
export function TextButton({className, ...rest}: ComponentProps<"button">) {
  return <button type="button" className={classes("text-button", className)} {...rest} />;
}

/** What an input and a text area take alike, and the input's type. */
type FieldAttributes = Pick<
  ComponentProps<"input">,
  | "aria-describedby"
  | "aria-invalid"
  | "autoComplete"
  | "autoFocus"
  | "className"
  | "disabled"
  | "id"
  | "maxLength"
  | "name"
  | "placeholder"
  | "readOnly"
  | "required"
  | "spellCheck"
  | "type"
>;

export type FieldProps = FieldAttributes & {
  label: string;
  value: string;
  onValue: (value: string) => void;
  /** Says so beside the label. */
  optional?: boolean;
  /** Makes it a text area of this many lines. */
  rows?: number;
};

/** A text field with its label; near its `maxLength` it counts what is used. */
export function Field({label, value, onValue, optional = false, rows, className, ...rest}: FieldProps) {
  const fallbackId = useId();
  const id = rest.id ?? fallbackId;
  const {maxLength} = rest;
  const control = {...rest, id, value};
  return (
    <div className={classes("field", className)}>
      <div className="field-label">
        <label htmlFor={id}>{label}</label>
        {optional && <span>optional</span>}
        {maxLength !== undefined && value.length >= 0.75 * maxLength && (
          <span className="field-count">
            {value.length} / {maxLength}
          </span>
        )}
      </div>
      {rows === undefined ? (
        <input {...control} onChange={event => onValue(event.target.value)} />
      ) : (
        <textarea {...control} rows={rows} onChange={event => onValue(event.target.value)} />
      )}
    </div>
  );
}

/** News that can wait until a screen reader has finished its sentence. */
export function StatusLine({kind, children}: {kind?: "busy" | "success"; children: ReactNode}) {
  return (
    <p role="status" className={classes("status-line", kind)}>
      {kind === "busy" && <Spinner />}
      {kind === "success" && <Check size={16} aria-hidden="true" />}
      <span>{children}</span>
    </p>
  );
}

/** What went wrong, read out at once, with the way to try again when there is one. */
export function ErrorLine({onRetry, children}: {onRetry?: () => void; children: ReactNode}) {
  return (
    <p role="alert" className="error-line">
      <span>{children}</span>
      {onRetry && <TextButton onClick={onRetry}>Try again</TextButton>}
    </p>
  );
}

/** How many things wait for the user. The control that carries it says what they are. */
export function CountBadge({count}: {count: number}) {
  return count > 0 ? (
    <span className="count-badge" aria-hidden="true">
      {count > 99 ? "99+" : count}
    </span>
  ) : null;
}

export type SwitchProps = Omit<ComponentProps<"input">, "onChange" | "type" | "checked"> & {
  checked: boolean;
  onChange: (checked: boolean) => void;
  children: ReactNode;
};

export function Switch({checked, onChange, className, children, ...rest}: SwitchProps) {
  return (
    <label className={classes("switch", className)}>
      <span>{children}</span>
      <input
        type="checkbox"
        role="switch"
        checked={checked}
        aria-checked={checked}
        onChange={event => onChange(event.target.checked)}
        {...rest}
      />
    </label>
  );
}

export type EmptyStateProps = {
  /** An emblem, still and quiet. */
  emblem?: ReactNode;
  title: string;
  /** What one can do about it. */
  children?: ReactNode;
  action?: ReactNode;
};

/** Stands where a list or a pane has nothing to show yet. */
export function EmptyState({emblem, title, children, action}: EmptyStateProps) {
  return (
    <div className="empty-state">
      {emblem}
      <h2>{title}</h2>
      {children && <p>{children}</p>}
      {action}
    </div>
  );
}

const COPIED_MS = 2000;

/** Copies a text and says so in its own place. */
export function CopyButton({text, children = "Copy"}: {text: string; children?: string}) {
  const [outcome, setOutcome] = useState<"copied" | "failed">();
  useEffect(() => {
    if (!outcome) return;
    const timer = setTimeout(() => setOutcome(undefined), COPIED_MS);
    return () => clearTimeout(timer);
  }, [outcome]);
  const copyText = () =>
    copy(text).then(
      () => setOutcome("copied"),
      () => setOutcome("failed"),
    );
  return (
    <Button onClick={copyText}>
      {outcome === "copied" ? <Check size={16} /> : <Copy size={16} />}
      <span aria-live="polite">
        {outcome === "copied" ? "Copied" : outcome === "failed" ? "Couldn’t copy" : children}
      </span>
    </Button>
  );
}
