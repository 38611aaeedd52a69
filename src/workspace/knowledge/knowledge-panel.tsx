import {BookOpen, KeyRound, Plus, X} from "lucide-react";
import {useEffect, useState} from "react";
import {Button, IconButton, TextButton} from "#src/kit/controls.tsx";
import {Modal} from "#src/kit/dialogs/modal.tsx";
import {setKnowledgeLocation} from "#src/lib/app/windows/window-address.ts";
import {shallowEqual, useStore} from "#src/lib/state/use-store.ts";
import {onFocus} from "#src/lib/state/wake-sources.ts";
import {createKnowledgePages, keptPageDrafts} from "#src/lib/workspace/knowledge/knowledge-pages.ts";
import {isPageChanged} from "#src/lib/workspace/knowledge/knowledge-state.ts";
import {useDraftGuard} from "../pane/draft-guard.tsx";
import {PaneHeading, PaneMessages} from "../pane/pane-parts.tsx";
import {KnowledgeDialogs} from "./knowledge-dialogs.tsx";
import {KnowledgeSidebar} from "./knowledge-sidebar.tsx";
import {PageArea} from "./page-area.tsx";
import {ProjectSecretsSection} from "./project-secrets.tsx";
import "./knowledge.css";

export interface KnowledgeSectionProps {
  readonly accountId: string;
  readonly projectId: string;
  readonly projectName: string;
  /** The panel is on screen. It stays mounted while hidden, to keep its draft. */
  readonly active?: boolean;
  readonly onClose?: () => void;
}

/** The project's shared notes. Nothing carries over to another account or project. */
export function KnowledgeSection(props: KnowledgeSectionProps) {
  return <KnowledgePanel key={`${props.accountId}:${props.projectId}`} {...props} />;
}

function KnowledgePanel({projectId, projectName, active = true, onClose}: KnowledgeSectionProps) {
  const [knowledge] = useState(() => createKnowledgePages(projectId, keptPageDrafts.get(projectId)));
  const {error, notice, readOnly, area, pageId} = useStore(
    knowledge.state,
    ({error, notice, readOnly, area, page}) => ({error, notice, readOnly, area, pageId: page?.id}),
    shallowEqual,
  );
  const isChanged = useStore(knowledge.state, isPageChanged);
  const isUnconfirmed = useStore(knowledge.unconfirmed, Boolean);
  const [areSecretsOpen, setSecretsOpen] = useState(false);

  useEffect(() => knowledge.start(), [knowledge]);
  useEffect(() => keptPageDrafts.attach(projectId, knowledge.unsavedPage), [knowledge, projectId]);
  useDraftGuard(knowledge.confirmLeavePage, isChanged || isUnconfirmed);

  useEffect(() => {
    if (!active) return;
    void knowledge.refreshKnowledge();
    return onFocus(knowledge.refreshKnowledge);
  }, [knowledge, active]);

  useEffect(() => {
    if (active && pageId) setKnowledgeLocation(projectId, pageId);
  }, [active, projectId, pageId]);

  const dismissAndRefresh = () => {
    knowledge.state.patch({error: ""});
    void knowledge.refreshKnowledge();
  };

  return (
    <section className="workspace-pane knowledge-panel" aria-label="Project knowledge" data-area={area}>
      <PaneHeading icon={<BookOpen size={16} aria-hidden="true" />} title="Knowledge" subtitle={projectName}>
        <Button aria-haspopup="dialog" onClick={() => setSecretsOpen(true)}>
          <KeyRound size={14} />
          Secrets
        </Button>
        <Button disabled={readOnly} onClick={() => knowledge.startNewPage()}>
          <Plus size={14} />
          New page
        </Button>
        {onClose && (
          <IconButton label="Close Knowledge" onClick={onClose}>
            <X size={16} />
          </IconButton>
        )}
      </PaneHeading>
      <PaneMessages
        error={error}
        errorAction={<TextButton onClick={dismissAndRefresh}>Refresh</TextButton>}
        notice={notice}
      />
      <div className="pane-columns">
        <KnowledgeSidebar knowledge={knowledge} projectName={projectName} />
        <PageArea knowledge={knowledge} projectName={projectName} />
      </div>
      {areSecretsOpen && (
        <Modal title="Secrets" onClose={() => setSecretsOpen(false)}>
          <ProjectSecretsSection projectId={projectId} />
        </Modal>
      )}
      <KnowledgeDialogs knowledge={knowledge} />
    </section>
  );
}
