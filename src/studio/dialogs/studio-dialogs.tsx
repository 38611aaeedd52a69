import type {ProjectSwitcher} from "#src/lib/workspace/rail/switcher-menu.ts";
import {ProjectInviteDialog} from "#src/people/invitations/project-invite-dialog.tsx";
import {SearchDialog} from "../search/search-dialog.tsx";
import {ProjectActivityDialog} from "../sessions/project-activity-dialog.tsx";
import {useStudio, useStudioState} from "../studio-context.ts";
import {ConflictReviewDialog} from "./conflict-review-dialog.tsx";
import {NewFileDialog, RenameSessionDialog} from "./name-dialogs.tsx";
import {ProjectSettingsDialog} from "./project-settings-dialog.tsx";
import "./dialogs.css";

export interface StudioDialogsProps {
  readonly inviteCode: string;
  readonly switcher: ProjectSwitcher | undefined;
  readonly onLeave: () => void;
  readonly onAccount: () => void;
}

export function StudioDialogs({inviteCode, switcher, onLeave, onAccount}: StudioDialogsProps) {
  const {closeDialog} = useStudio();
  const dialog = useStudioState(state => state.dialog);
  return (
    <>
      <ProjectActivityDialog />
      <ConflictReviewDialog />
      {dialog?.kind === "search" && <SearchDialog request={dialog} switcher={switcher} onLeave={onLeave} />}
      {dialog?.kind === "rename-thread" && <RenameSessionDialog threadId={dialog.threadId} />}
      {dialog?.kind === "invite" && <ProjectInviteDialog code={inviteCode} onClose={closeDialog} />}
      {dialog?.kind === "file" && <NewFileDialog />}
      {dialog?.kind === "settings" && <ProjectSettingsDialog onLeave={onLeave} onAccount={onAccount} />}
    </>
  );
}
