import type {ReactNode} from "react";
import {Button, ErrorLine, Field} from "#src/kit/controls.tsx";
import {Modal} from "#src/kit/dialogs/modal.tsx";
import {apiPath} from "#src/lib/service/api.ts";
import {useRoom} from "#src/lib/studio/room/room-context.ts";
import {useStudio} from "../studio-context.ts";
import {useNameForm} from "./use-name-form.ts";

export function RenameSessionDialog({threadId}: {readonly threadId: string}) {
  const {roomRequest} = useStudio();
  const current = useRoom(room => room.threads.find(({id}) => id === threadId)?.title ?? "");
  const form = useNameForm(current, title => roomRequest(apiPath`/threads/${threadId}`, {title}, "PATCH"));
  return (
    <FormDialog title="Rename session" submitLabel="Save name" form={form}>
      <Field label="Session name" maxLength={80} {...form.field} />
    </FormDialog>
  );
}

export function NewFileDialog() {
  const {roomRequest, openFile} = useStudio();
  const form = useNameForm("", async path => {
    await roomRequest("/files", {path, content: ""});
    openFile(path);
  });
  return (
    <FormDialog title="A new project file" submitLabel="Create file" form={form}>
      <p className="modal-text">This file will be shared with everyone in the room.</p>
      <Field
        label="File path"
        maxLength={200}
        placeholder="src/new-file.js"
        spellCheck={false}
        {...form.field}
      />
    </FormDialog>
  );
}

interface FormDialogProps {
  readonly title: string;
  readonly submitLabel: string;
  readonly form: ReturnType<typeof useNameForm>;
  readonly children: ReactNode;
}

function FormDialog({title, submitLabel, form, children}: FormDialogProps) {
  const {closeDialog} = useStudio();
  return (
    <Modal title={title} onClose={closeDialog}>
      <form className="dialog-form" onSubmit={form.submitDialog}>
        {children}
        {form.error && <ErrorLine>{form.error}</ErrorLine>}
        <div className="modal-actions">
          <Button type="submit" kind="primary" disabled={!form.canSubmit} busy={form.pending && submitLabel}>
            {submitLabel}
          </Button>
        </div>
      </form>
    </Modal>
  );
}
