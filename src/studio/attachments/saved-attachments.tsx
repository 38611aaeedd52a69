import {useState} from "react";
import type {MessageAttachment} from "#shared/service/records.ts";
import {downloadBlob} from "#src/lib/download-file.ts";
import {useAction} from "#src/lib/service/use-action.ts";
import {useResource} from "#src/lib/state/use-resource.ts";
import {formatAttachmentSize, isPreviewableImage} from "#src/lib/studio/attachments/attachment-files.ts";
import {downloadAttachment, type ProjectAccess} from "#src/lib/studio/attachments/attachment-requests.ts";
import {AttachmentMark, AttachmentText} from "./attachment-chip.tsx";
import {ImagePreview} from "./image-preview.tsx";
import {useBlobUrl} from "./use-blob-url.ts";

export interface SavedAttachmentsProps extends ProjectAccess {
  readonly attachments: readonly MessageAttachment[];
}

/** A sent message's files. Images open in a preview, and other files download. */
export function SavedAttachments(props: SavedAttachmentsProps) {
  if (props.attachments.length === 0) return null;
  // The key closes an open preview when the project or the account changes.
  return <AttachmentList key={`${props.projectId} ${props.token}`} {...props} />;
}

function AttachmentList({attachments, ...access}: SavedAttachmentsProps) {
  const [selectedId, setSelectedId] = useState<string>();
  return (
    <>
      <ul className="attachment-list saved-attachments" aria-label="Attached files">
        {attachments.map(attachment => (
          <SavedAttachment
            key={attachment.id}
            {...access}
            attachment={attachment}
            onPreview={isPreviewableImage(attachment) ? () => setSelectedId(attachment.id) : undefined}
          />
        ))}
      </ul>
      <ImagePreview
        images={attachments.filter(isPreviewableImage)}
        selectedId={selectedId}
        onSelect={setSelectedId}
        onClose={() => setSelectedId(undefined)}
        loadImage={(id, signal) => downloadAttachment(access, id, {signal})}
      />
    </>
  );
}

interface SavedAttachmentProps extends ProjectAccess {
  readonly attachment: MessageAttachment;
  readonly onPreview?: () => void;
}

function SavedAttachment({attachment, onPreview, ...access}: SavedAttachmentProps) {
  const {id, name, size, preview} = attachment;
  const thumbnail = useResource(preview ? [id] : null, signal =>
    downloadAttachment(access, id, {preview: true, signal}),
  );
  const source = useBlobUrl(thumbnail.data);
  const download = useAction(async () => downloadBlob(await downloadAttachment(access, id), name));

  return (
    <li>
      <button
        type="button"
        className="attachment-chip"
        aria-label={`${onPreview ? "Preview" : "Download"} ${name}`}
        disabled={download.pending}
        onClick={onPreview ?? (() => download.run())}
      >
        <AttachmentMark source={source} />
        <AttachmentText name={name} detail={download.pending ? "Downloading…" : formatAttachmentSize(size)} />
      </button>
      {download.error && (
        <p role="alert" className="inline-error attachment-error">
          {download.error}
        </p>
      )}
    </li>
  );
}
