import {createRoot} from "react-dom/client";
import "./styles/base.css";
import {AppRoot} from "./app/app-root.tsx";
import {startUpdatePolling} from "./lib/app/updates/update-polling.ts";
import {bridge} from "./lib/bridge.ts";

const element = document.getElementById("root");
if (!element) throw new Error("The page has no root element.");
createRoot(element).render(<AppRoot />);
startUpdatePolling();
// The first drawing confirms a newly applied interface to the shell.
requestAnimationFrame(
  () =>
    void bridge()
      ?.notifyRendererReady?.()
      .catch(() => undefined),
);
