import {Check, CircleAlert, Info, TriangleAlert, X} from "lucide-react";
import {type ComponentProps, type ReactNode, type RefObject, useId} from "react";
import {classNames} from "./class-names.ts";
import "./controls.css";

/** Hidden from screen readers: put a text beside it. */
export function Spinner() {
  return <span className="spinner" aria-hidden="true" />;
}

/** Text for screen readers only. */
export function VisuallyHidden({children}: {children: ReactNode}) {
  return <span className="visually-hidden">{children}</span>;
}

export type ButtonProps = ComponentProps<"button"> & {
  /** `primary` for a screen's main action, `danger` for a destructive one. */
  kind?: "primary" | "plain" | "danger";
  /** The label while the action runs, such as "Saving…". Disables the button, which keeps its size. */
  busy?: string | false;
};

/** Icons inside it should be 16 px. */
export function Button({kind = "plain", busy = false, className, disabled, children, ...rest}: ButtonProps) {
  return (
    <button
      type="button"
      className={classNames("button", kind, className)}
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
  /** The tooltip. Default: `label`. */
  title?: string;
  busy?: boolean;
};

/** An icon-only button (15 to 18 px). */
export function IconButton({label, className, busy = false, disabled, children, ...rest}: IconButtonProps) {
  return (
    <button
      type="button"
      className={classNames("icon-button", className)}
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

/** A link-styled button for secondary actions. */
export function TextButton({className, ...rest}: ComponentProps<"button">) {
  return <button type="button" className={classNames("text-button", className)} {...rest} />;
}

/** Attributes that `input` and `textarea` share, plus `type`. */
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
  ref?: RefObject<HTMLInputElement | HTMLTextAreaElement | null>;
  label: string;
  value: string;
  onValue: (value: string) => void;
  /** Shows "optional" beside the label. */
  optional?: boolean;
  /** Makes it a text area of this many lines. */
  rows?: number;
};

/** A labelled text field. Shows a character count near `maxLength`. */
export function Field({ref, label, value, onValue, optional = false, rows, className, ...rest}: FieldProps) {
  const fallbackId = useId();
  const id = rest.id ?? fallbackId;
  const {maxLength} = rest;
  const setRef = (element: HTMLInputElement | HTMLTextAreaElement | null) => {
    if (ref) ref.current = element;
  };
  const control = {...rest, id, value, ref: setRef};
  return (
    <div className={classNames("field", className)}>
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

/** A polite live region for progress and results. */
export function StatusLine({kind, children}: {kind?: "busy" | "success"; children: ReactNode}) {
  return (
    <p role="status" className={classNames("status-line", kind)}>
      {kind === "busy" && <Spinner />}
      {kind === "success" && <Check size={16} aria-hidden="true" />}
      <span>{children}</span>
    </p>
  );
}

const NOTICE_ICONS = {info: Info, warning: TriangleAlert, error: CircleAlert};

export type NoticeProps = ComponentProps<"div"> & {
  kind?: keyof typeof NOTICE_ICONS;
  /** Replaces the kind's icon, for example with a `Spinner`. */
  icon?: ReactNode;
  /** Shown after the text; usually a `TextButton`. */
  action?: ReactNode;
  /** Adds a close button. */
  onDismiss?: () => void;
  dismissLabel?: string;
  /** A full-width strip at the edge of a pane instead of a rounded box. */
  banner?: boolean;
};

/** An inline message. Errors have the `alert` role and the other kinds `status`, unless `role` overrides it. */
export function Notice({
  kind = "info",
  icon,
  action,
  onDismiss,
  dismissLabel = "Dismiss",
  banner = false,
  className,
  children,
  ...rest
}: NoticeProps) {
  const Icon = NOTICE_ICONS[kind];
  return (
    <div
      role={kind === "error" ? "alert" : "status"}
      className={classNames("notice", kind, banner && "banner", className)}
      {...rest}
    >
      <span className="notice-icon">{icon ?? <Icon size={16} aria-hidden="true" />}</span>
      <div className="notice-body">
        <div className="notice-text">{children}</div>
        {action}
      </div>
      {onDismiss && (
        <IconButton label={dismissLabel} onClick={onDismiss}>
          <X size={14} />
        </IconButton>
      )}
    </div>
  );
}

/** An error notice with an optional "Try again" button. */
export function ErrorLine({onRetry, children}: {onRetry?: () => void; children: ReactNode}) {
  return (
    <Notice
      kind="error"
      className="error-line"
      action={onRetry && <TextButton onClick={onRetry}>Try again</TextButton>}
    >
      {children}
    </Notice>
  );
}

/** Hidden from screen readers: include the count in the parent control's label. */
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
    <label className={classNames("switch", className)}>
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
  /** Usually a `QuietCube`. */
  emblem?: ReactNode;
  title: string;
  /** A hint on what to do next. */
  children?: ReactNode;
  action?: ReactNode;
};

/** Placeholder for an empty pane. Without a title, use `EmptyNote`. */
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

export type EmptyNoteProps = Pick<ComponentProps<"p">, "children" | "role"> & {
  /** An unframed line that is aligned with the rows of a sidebar. */
  compact?: boolean;
};

/** A short note in place of a list's rows. */
export function EmptyNote({compact = false, ...rest}: EmptyNoteProps) {
  return <p className={classNames("empty-note", compact && "compact")} {...rest} />;
}
