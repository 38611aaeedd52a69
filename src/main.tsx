import {createRoot} from "react-dom/client";
import "./styles/base.css";
import {AppRoot} from "./app/app-root.tsx";
import {startUpdatePolling} from "./lib/app/updates/update-polling.ts";
import {bridge} from "./lib/bridge.ts";

/**
 * React listens on its containers to every event there is. For this one, which nobody here handles, the browser wakes
 * the page at each turn of each endless animation: a resting screen with a few fish kept a quarter of a processor busy.
 */
function ignoreAnimationTurns(container: EventTarget): void {
  const listen = container.addEventListener;
  container.addEventListener = (type, ...listener) => {
    if (type !== "animationiteration") listen.call(container, type, ...listener);
  };
}

const element = document.getElementById("root");
if (!element) throw new Error("The page has no root element.");
for (const container of [element, document.body]) ignoreAnimationTurns(container);
createRoot(element).render(<AppRoot />);
startUpdatePolling();
// The first drawing confirms a newly applied interface to the shell.
requestAnimationFrame(
  () =>
    void bridge()
      ?.notifyRendererReady?.()
      .catch(() => undefined),
);
