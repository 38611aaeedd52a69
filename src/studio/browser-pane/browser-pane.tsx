import {memo, useState} from "react";
import type {RepositoryReference} from "#shared/service/records.ts";
import {usePersonalCustomization} from "#src/lib/people/personal/personal-customization.ts";
import {useRoom} from "#src/lib/studio/room/room-context.ts";
import {BROWSER_PANE_ID} from "#src/lib/studio/state/studio-focus.ts";
import {keptFileDrafts} from "#src/lib/workspace/project-files/repository-files.ts";
import {KnowledgeSection} from "#src/workspace/knowledge/knowledge-panel.tsx";
import {RepositoryFilesPanel} from "#src/workspace/project-files/repository-files-panel.tsx";
import {PanePointers} from "../frame/pane-pointers.tsx";
import {usePointerReports} from "../frame/use-pointer-reports.ts";
import {useStudio, useStudioState} from "../studio-context.ts";
import {CloudTool} from "./cloud-tool.tsx";
import {PaneErrorBoundary} from "./pane-error.tsx";
import {SharedWorkspace} from "./shared-workspace.tsx";
import "./browser-pane.css";

/** The pane beside the conversation. Its content mounts on the first opening and then keeps its state. */
export const BrowserPane = memo(function BrowserPane() {
  const {roomId} = useStudio();
  const open = useStudioState(state => state.projectOpen);
  const knowledgeOpen = useStudioState(state => state.knowledgeOpen);
  const knowledgeMounted = useStudioState(state => state.knowledgeMounted);
  const repository = useRoom(room => room.projectRepository);
  const view = useStudioState(state => (repository ? "code" : state.view));
  const pointerHandlers = usePointerReports(knowledgeOpen ? null : view);
  // A kept draft needs its panel, which asks before the user leaves it behind.
  const [wasOpened, setWasOpened] = useState(open || keptFileDrafts.get(roomId) !== undefined);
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
          <PaneErrorBoundary>
            {repository ? <RepositoryFiles reference={repository} /> : <SharedWorkspace />}
          </PaneErrorBoundary>
          <PanePointers pane={view} />
        </div>
      )}
      {knowledgeMounted && (
        <div className="pane-surface" hidden={!knowledgeOpen}>
          <PaneErrorBoundary>
            <Knowledge active={open && knowledgeOpen} />
          </PaneErrorBoundary>
        </div>
      )}
    </section>
  );
});

function RepositoryFiles({reference}: {readonly reference: RepositoryReference}) {
  const {accountId, roomId, token, setFilePath} = useStudio();
  return (
    <RepositoryFilesPanel
      roomId={roomId}
      token={token}
      reference={reference}
      conflicts={useRoom(room => room.repositoryConflicts)}
      createRequest={useStudioState(state => state.createFileRequest)}
      lineWrap={usePersonalCustomization(accountId).lineWrap}
      onSelectFile={setFilePath}
      tools={<CloudTool />}
    />
  );
}

function Knowledge({active}: {readonly active: boolean}) {
  const {accountId, roomId, closeKnowledge} = useStudio();
  return (
    <KnowledgeSection
      accountId={accountId}
      projectId={roomId}
      projectName={useRoom(room => room.name)}
      active={active}
      onClose={closeKnowledge}
    />
  );
}
