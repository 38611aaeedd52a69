import {Search} from "lucide-react";
import type {ComponentProps, ReactNode} from "react";
import {Notice} from "#src/kit/controls.tsx";
import "./pane.css";

interface PaneHeadingProps {
  readonly icon: ReactNode;
  readonly title: string;
  readonly subtitle?: string;
  /** The controls at the right. */
  readonly children: ReactNode;
}

export function PaneHeading({icon, title, subtitle, children}: PaneHeadingProps) {
  return (
    <div className="pane-heading">
      {icon}
      <h2>{title}</h2>
      <span className="pane-subtitle">{subtitle}</span>
      {children}
    </div>
  );
}

interface PaneMessagesProps {
  readonly error: string;
  readonly errorAction?: ReactNode;
  readonly notice: string;
}

export function PaneMessages({error, errorAction, notice}: PaneMessagesProps) {
  return (
    <>
      {error && (
        <Notice banner kind="error" action={errorAction}>
          {error}
        </Notice>
      )}
      {notice && <Notice banner>{notice}</Notice>}
    </>
  );
}

export function PaneSearch(props: ComponentProps<"input">) {
  return (
    <div className="search-field pane-search">
      <Search size={14} aria-hidden="true" />
      <input type="search" spellCheck={false} autoComplete="off" {...props} />
    </div>
  );
}
