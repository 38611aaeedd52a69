import {X} from "lucide-react";
import {type ReactNode, useEffect, useId, useRef, useState} from "react";
import {refocus} from "#src/lib/focus.ts";
import {classNames} from "../class-names.ts";
import {IconButton} from "../controls.tsx";
import {AnchoredPicker, type AnchoredPickerProps} from "./anchored-picker.tsx";

export interface AnchoredPopoverProps {
  readonly title: string;
  readonly label: string;
  /** The dialog's accessible name. Default: `title`. */
  readonly dialogLabel?: string;
  /** The button's content. */
  readonly trigger: ReactNode;
  readonly className?: string;
  readonly triggerClassName?: string;
  /** The button's tooltip. Default: `label`. */
  readonly triggerTitle?: string;
  /** The popover closes when this changes. */
  readonly scopeKey?: string;
  readonly width?: number;
  readonly prefer?: AnchoredPickerProps["prefer"];
  /** Default: "Close" and the dialog's label in lower case. */
  readonly closeLabel?: string;
  readonly onOpen?: () => void;
  /** The element marked `data-popover-autofocus` takes the focus on opening. */
  readonly children: ReactNode;
}

/** A button that opens an anchored picker with a heading and a close button. */
export function AnchoredPopover({
  title,
  label,
  dialogLabel = title,
  trigger,
  className,
  triggerClassName,
  triggerTitle = label,
  scopeKey,
  width = 340,
  prefer,
  closeLabel = `Close ${dialogLabel.toLowerCase()}`,
  onOpen,
  children,
}: AnchoredPopoverProps) {
  const id = useId();
  const button = useRef<HTMLButtonElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);
  const closeAndReturn = () => {
    close();
    refocus(button);
  };

  const scope = useRef(scopeKey);
  useEffect(() => {
    if (scope.current === scopeKey) return;
    scope.current = scopeKey;
    const hadFocus = content.current?.contains(document.activeElement);
    setOpen(false);
    if (hadFocus) button.current?.focus({preventScroll: true});
  }, [scopeKey]);

  return (
    <>
      <button
        ref={button}
        type="button"
        className={triggerClassName}
        aria-label={label}
        title={triggerTitle}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        aria-controls={isOpen ? id : undefined}
        onClick={() => {
          setOpen(!isOpen);
          if (!isOpen) onOpen?.();
        }}
      >
        {trigger}
      </button>
      <AnchoredPicker
        open={isOpen}
        onClose={close}
        anchor={button}
        id={id}
        label={dialogLabel}
        prefer={prefer}
        className={classNames("anchored-popover", className)}
        width={width}
        maxHeight={Number.POSITIVE_INFINITY}
        initialFocus={() => content.current?.querySelector<HTMLElement>("[data-popover-autofocus]:enabled")}
      >
        <div ref={content}>
          <div className="popover-header">
            <h2>{title}</h2>
            <IconButton label={closeLabel} onClick={closeAndReturn}>
              <X size={16} />
            </IconButton>
          </div>
          {children}
        </div>
      </AnchoredPicker>
    </>
  );
}
