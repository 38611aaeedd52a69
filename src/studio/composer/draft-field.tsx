import type {ClipboardEventHandler, RefObject} from "react";
import {sendOnKey} from "#src/lib/send-key.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {COMPOSER_ID} from "#src/lib/studio/state/studio-focus.ts";
import {useComposer} from "./composer-context.tsx";
import {useAutoHeight} from "./use-auto-height.ts";

export interface DraftFieldProps {
  readonly ref: RefObject<HTMLTextAreaElement | null>;
  readonly threadId: string;
  readonly placeholder: string;
  readonly label: string;
  /** Hides the draft, which the transcript shows meanwhile. It returns if the send fails. */
  readonly sending: boolean;
  readonly disabled: boolean;
  readonly onSend: () => void;
  readonly onPaste: ClipboardEventHandler | undefined;
}

/** Subscribes to the draft itself, so that a key press does not re-render the form. */
export function DraftField({
  ref,
  threadId,
  placeholder,
  label,
  sending,
  disabled,
  onSend,
  onPaste,
}: DraftFieldProps) {
  const composer = useComposer();
  const value = useStore(composer.draft, draft => (sending ? "" : draft));
  useAutoHeight(ref, value, threadId);

  return (
    <div className="draft-field">
      <textarea
        ref={ref}
        id={COMPOSER_ID}
        data-focus-fallback
        rows={1}
        value={value}
        placeholder={placeholder}
        aria-label={label}
        disabled={disabled}
        onChange={event => composer.changeDraft(event.target.value)}
        onKeyDown={event => sendOnKey(event.nativeEvent, onSend)}
        onPaste={onPaste}
      />
    </div>
  );
}
