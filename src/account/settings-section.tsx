import {type ReactNode, useId} from "react";
import "./settings-section.css";

export interface SettingsSectionProps {
  readonly title: string;
  /** A short remark or a control at the end of the heading row. */
  readonly aside?: ReactNode;
  /** The accessible name, where it differs from the title. */
  readonly label?: string;
  readonly children: ReactNode;
}

/** A titled block of the account dialog. */
export function SettingsSection({title, aside, label, children}: SettingsSectionProps) {
  const id = useId();
  return (
    <section className="settings-section" aria-label={label} aria-labelledby={label ? undefined : id}>
      <header>
        <h3 id={id}>{title}</h3>
        {aside}
      </header>
      {children}
    </section>
  );
}
