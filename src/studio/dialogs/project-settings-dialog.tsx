import {ArrowLeft} from "lucide-react";
import {Button, ErrorLine, Field, Switch, TextButton} from "#src/kit/controls.tsx";
import {Modal} from "#src/kit/dialogs/modal.tsx";
import {PROJECT_NAME_MAX_LENGTH} from "#src/lib/app/projects/recent-projects.ts";
import {
  savePersonalCustomization,
  usePersonalCustomization,
} from "#src/lib/people/personal/personal-customization.ts";
import {serverUrl} from "#src/lib/service/addresses.ts";
import {useRoom} from "#src/lib/studio/room/room-context.ts";
import {useStudio, useStudioState} from "../studio-context.ts";
import {useNameForm} from "./use-name-form.ts";

export interface ProjectSettingsDialogProps {
  readonly onLeave: () => void;
  readonly onAccount: () => void;
}

export function ProjectSettingsDialog({onLeave, onAccount}: ProjectSettingsDialogProps) {
  const {accountId, roomRequest, closeDialog} = useStudio();
  const member = useStudioState(state => state.member);
  const currentName = useRoom(room => room.name);
  const isPreview = useRoom(room => room.agentMode === "preview");
  const customization = usePersonalCustomization(accountId);
  const form = useNameForm(currentName, name => roomRequest("", {name}, "PATCH"));
  const isOwner = member.role === "owner";

  const openAccount = () => {
    closeDialog();
    onAccount();
  };

  return (
    <Modal title="Project settings" onClose={closeDialog}>
      <form className="project-name-form" onSubmit={form.submitDialog}>
        <Field label="Room name" maxLength={PROJECT_NAME_MAX_LENGTH} disabled={!isOwner} {...form.field} />
        {isOwner && (
          <Button type="submit" disabled={!form.canSubmit}>
            Save room name
          </Button>
        )}
      </form>
      <div className="project-settings">
        <Switch
          checked={customization.showRemotePointers}
          onChange={showRemotePointers =>
            savePersonalCustomization(accountId, {...customization, showRemotePointers})
          }
        >
          <strong>Show friend cursors</strong> <small>See where collaborators are working.</small>
        </Switch>
        <dl>
          <div>
            <dt>Your identity</dt>
            <dd>
              <TextButton onClick={openAccount}>{member.name} · Account settings</TextButton>
            </dd>
          </div>
          <div>
            <dt>AI connection</dt>
            <dd>{isPreview ? "Local preview engine" : "Models ready"}</dd>
            {isPreview && (
              <dd className="project-settings-note">
                Shared editing and chat are live. AI replies use a local preview engine until the operator
                connects models.
              </dd>
            )}
          </div>
          <div>
            <dt>Workspace server</dt>
            <dd>
              <code>{serverUrl}</code>
            </dd>
          </div>
        </dl>
      </div>
      {form.error && <ErrorLine>{form.error}</ErrorLine>}
      <Button onClick={onLeave}>
        <ArrowLeft size={16} aria-hidden="true" />
        Back to your projects
      </Button>
    </Modal>
  );
}
