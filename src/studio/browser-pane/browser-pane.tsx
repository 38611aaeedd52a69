import {memo, useState} from "react";
import {BROWSER_PANE_ID} from "#src/lib/studio/state/studio-focus.ts";
import {usePointerReports} from "../frame/use-pointer-reports.ts";
import {useStudioState} from "../studio-context.ts";
import {SharedWorkspace} from "./shared-workspace.tsx";
import "./browser-pane.css";

/** The pane beside the conversation. Its content mounts on the first opening and then keeps its state. */
export const BrowserPane = memo(function BrowserPane() {
  const open = useStudioState(state => state.projectOpen);
  const knowledgeOpen = useStudioState(state => state.knowledgeOpen);
  const view = useStudioState(state => state.view);
  const pointerHandlers = usePointerReports(knowledgeOpen ? null : view);
  const [wasOpened, setWasOpened] = useState(open);
  if (open && !wasOpened) setWasOpened(true);

  return (
    <section
      id={BROWSER_PANE_ID}
      className="browser-pane"
      aria-label="Shared project"
      hidden={!open}
      tabIndex={-1}
      {...pointerHandlers}
    >
      {wasOpened && (
        <div className="pane-surface" hidden={knowledgeOpen}>
          <SharedWorkspace />
        </div>
      )}
    </section>
  );
});
