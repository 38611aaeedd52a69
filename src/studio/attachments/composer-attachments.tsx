import {Paperclip, X} from "lucide-react";
import {useRef, useState} from "react";
import {classNames} from "#src/kit/class-names.ts";
import {IconButton, Spinner} from "#src/kit/controls.tsx";
import {shieldFromDoubleClick} from "#src/kit/press-shield.ts";
import {type AttachmentDraft, isFailed, isUploading} from "#src/lib/studio/attachments/attachment-drafts.ts";
import {formatAttachmentSize} from "#src/lib/studio/attachments/attachment-files.ts";
import {AttachmentMark, AttachmentText} from "./attachment-chip.tsx";
import {ImagePreview} from "./image-preview.tsx";

export interface AttachButtonProps {
  readonly disabled: boolean;
  readonly onAdd: (files: readonly File[]) => void;
}

export function AttachButton({disabled, onAdd}: AttachButtonProps) {
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <>
      <input
        ref={chooser}
        type="file"
        multiple
        hidden
        onChange={({currentTarget}) => {
          onAdd([...(currentTarget.files ?? [])]);
          // Otherwise choosing the same file again fires no event.
          currentTarget.value = "";
        }}
      />
      <IconButton label="Attach images or files" disabled={disabled} onClick={() => chooser.current?.click()}>
        <Paperclip size={17} />
      </IconButton>
    </>
  );
}

export interface AttachmentDraftsProps {
  readonly drafts: readonly AttachmentDraft[];
  readonly onRemove: (id: string) => void;
  readonly disabled: boolean;
}

export function AttachmentDrafts({drafts, onRemove, disabled}: AttachmentDraftsProps) {
  const [selectedId, setSelectedId] = useState<string>();
  if (drafts.length === 0) return null;
  return (
    <>
      <ul className="attachment-list" aria-label="Attachments to send">
        {drafts.map(draft => {
          const {id, name, size, thumbnail, attachment, error} = draft;
          const mark = <AttachmentMark source={thumbnail} />;
          return (
            <li key={id} className={classNames("attachment-chip", isFailed(draft) && "failed")}>
              {thumbnail ? (
                <button type="button" aria-label={`Preview ${name}`} onClick={() => setSelectedId(id)}>
                  {mark}
                </button>
              ) : (
                mark
              )}
              <AttachmentText
                name={name}
                detail={error ?? (attachment ? formatAttachmentSize(size) : "Adding…")}
              />
              {isUploading(draft) && (
                <span role="status" aria-label="Uploading" className="attachment-progress">
                  <Spinner />
                </span>
              )}
              <IconButton
                label={`Remove ${name}`}
                disabled={disabled}
                onClick={({currentTarget}) => {
                  shieldFromDoubleClick(currentTarget);
                  onRemove(id);
                }}
              >
                <X size={14} />
              </IconButton>
            </li>
          );
        })}
      </ul>
      <ImagePreview
        images={drafts.flatMap(({id, name, thumbnail}) => (thumbnail ? {id, name, source: thumbnail} : []))}
        selectedId={selectedId}
        onSelect={setSelectedId}
        onClose={() => setSelectedId(undefined)}
      />
    </>
  );
}
