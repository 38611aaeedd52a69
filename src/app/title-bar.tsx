import {bridge, native} from "../lib/bridge.ts";
import {TobbleMark} from "../people/emblems/tobble-mark.tsx";
import {DeveloperWindowControls} from "./developer-window-controls.tsx";
import {VersionBadge} from "./version-badge.tsx";
import "./title-bar.css";

/** The window's top edge. In the desktop program the window is dragged by it. */
export function TitleBar() {
  const classes = ["titlebar", native ? "native" : "browser", bridge()?.platform];
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: the page's own header is its banner, which has a name
    <header className={classes.filter(Boolean).join(" ")} aria-label="Lumora">
      <TobbleMark small />
      <strong>Lumora</strong>
      <VersionBadge />
      <DeveloperWindowControls />
    </header>
  );
}
