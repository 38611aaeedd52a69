import {classNames} from "#src/kit/class-names.ts";
import {bridge, native} from "#src/lib/bridge.ts";
import {TobbleMark} from "#src/people/emblems/tobble-mark.tsx";
import {DeveloperWindowControls} from "./developer-window-controls.tsx";
import {VersionBadge} from "./version-badge.tsx";
import "./title-bar.css";

/** On desktop this is also the window's drag region. */
export function TitleBar() {
  const classes = classNames("titlebar", native ? "native" : "browser", bridge()?.platform);
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: a top-level header has the banner role, which can be labelled
    <header className={classes} aria-label="Lumora">
      <TobbleMark small />
      <strong>Lumora</strong>
      <VersionBadge />
      <DeveloperWindowControls />
    </header>
  );
}
