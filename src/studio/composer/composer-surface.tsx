import {Ellipsis, SlidersHorizontal} from "lucide-react";
import {type KeyboardEvent, type MouseEvent, type ReactNode, useId, useRef, useState} from "react";
import {IconButton} from "#src/kit/controls.tsx";
import {AnchoredPicker} from "#src/kit/pickers/anchored-picker.tsx";
import {isOnControl, refocus} from "#src/lib/focus.ts";
import {PickerHeading, PickerTrigger} from "#src/models/picker-parts.tsx";
import "./composer-surface.css";

const PANEL_WIDTH = 304;
const MORE_LABEL = "More message options";

export interface ComposerSurfaceProps {
  readonly tools: ReactNode;
  readonly model: ReactNode;
  /** The content of the options panel. */
  readonly more: ReactNode;
  readonly actions: ReactNode;
  /** The text field and whatever surrounds it. */
  readonly children: ReactNode;
}

/** The composer's frame: the field above a rail of controls. */
export function ComposerSurface({tools, model, more, actions, children}: ComposerSurfaceProps) {
  return (
    <div className="composer-surface message-box">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only enlarges the text area's pointer target */}
      <div className="composer-field" onMouseDown={focusTextArea}>
        {children}
      </div>
      <div className="composer-rail">
        {tools}
        {model}
        <div className="composer-actions">
          <MoreOptions>{more}</MoreOptions>
          {actions}
        </div>
      </div>
    </div>
  );
}

function focusTextArea(event: MouseEvent<HTMLElement>): void {
  const {target, currentTarget} = event;
  // The image preview is portalled, but its React events still bubble here.
  const isOnEmptyPart = target instanceof Element && currentTarget.contains(target) && !isOnControl(target);
  const textArea = currentTarget.querySelector("textarea");
  if (event.button !== 0 || !isOnEmptyPart || !textArea || textArea.disabled) return;
  event.preventDefault();
  textArea.focus();
}

/** The state of a panel that stays mounted, as props for its button and its picker. */
function usePanel() {
  const id = useId();
  const anchor = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  return {
    setOpen,
    button: {
      ref: anchor,
      "aria-haspopup": "dialog",
      "aria-expanded": open,
      "aria-controls": id,
      onClick: () => setOpen(!open),
    } as const,
    picker: {id, anchor, open, onClose: () => setOpen(false), width: PANEL_WIDTH, keepMounted: true},
  };
}

function MoreOptions({children}: {readonly children: ReactNode}) {
  const {button, picker, setOpen} = usePanel();
  const openOnArrow = (event: KeyboardEvent) => {
    if (event.key !== "ArrowUp" && event.key !== "ArrowDown") return;
    event.preventDefault();
    setOpen(true);
  };
  return (
    <>
      <IconButton {...button} label={MORE_LABEL} onKeyDown={openOnArrow}>
        <Ellipsis size={18} />
      </IconButton>
      <AnchoredPicker {...picker} label={MORE_LABEL} className="composer-panel" maxHeight={460}>
        {children}
      </AnchoredPicker>
    </>
  );
}

/** A labelled row of an options panel. */
export function ComposerOption({label, control}: {readonly label: string; readonly control: ReactNode}) {
  return (
    <div className="composer-option">
      <span>{label}</span>
      <div>{control}</div>
    </div>
  );
}

export interface AiSettingsPopoverProps {
  /** Names the effort in force. */
  readonly label?: string;
  readonly children: ReactNode;
}

export function AiSettingsPopover({label, children}: AiSettingsPopoverProps) {
  const {button, picker} = usePanel();
  const closeAndReturn = () => {
    picker.onClose();
    refocus(picker.anchor);
  };
  return (
    <>
      <PickerTrigger
        {...button}
        open={picker.open}
        icon={<SlidersHorizontal size={15} aria-hidden="true" />}
        className="harness-trigger"
        aria-label={label ? `AI settings · ${label} effort` : "AI settings"}
        title="Model routing, harness and effort · applies to your next request"
      >
        {label}
      </PickerTrigger>
      <AnchoredPicker {...picker} label="AI settings" className="composer-panel" maxHeight={480}>
        <PickerHeading closeLabel="Close AI settings" onClose={closeAndReturn}>
          AI settings
        </PickerHeading>
        {children}
        <p className="composer-panel-note">Applies to your next request.</p>
      </AnchoredPicker>
    </>
  );
}
