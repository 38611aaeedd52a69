/*
 * Renders a timeline's zoom buttons and its position slider from the view passed in. Neither
 * component keeps state: the buttons report a command word through onZoom, while the slider works
 * out a whole new view and passes it to onView. Both take the span in use from shownWindow, which
 * also answers when view.window is unset.
 */
import {ZoomIn, ZoomOut} from "lucide-react";
import type {KeyboardEvent, MouseEvent, Ref, RefCallback} from "react";
import {IconButton} from "#src/kit/controls.tsx";
import {positionText} from "#src/lib/studio/agents/timeline-ticks.ts";
import {
  applySliderKey,
  minimumSpan,
  panTo,
  shownWindow,
  type TimelineView,
} from "#src/lib/studio/agents/timeline-window.ts";

export type ZoomCommand = "in" | "out" | "fit";

interface ControlProps {
  readonly view: TimelineView;
  /** For controls that exist only while zoomed in. */
  readonly handOffFocus: RefCallback<HTMLElement>;
}

interface ZoomButtonsProps extends ControlProps {
  readonly zoomInRef: Ref<HTMLButtonElement>;
  readonly onZoom: (command: ZoomCommand) => void;
}

/** Uses `aria-disabled`, because a disabled button would lose the focus at the limit of the zoom. */
export function ZoomButtons({view, handOffFocus, zoomInRef, onZoom}: ZoomButtonsProps) {
  // The buttons still react to clicks while aria-disabled, so onZoom can arrive at either limit.
  // Without a window, Fit turns into an inert span hidden from screen readers.
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for form controls
    <div role="group" aria-label="Timeline zoom" className="timeline-zoom">
      {view.window ? (
        <button
          type="button"
          ref={handOffFocus}
          className="timeline-fit"
          aria-label="Fit the whole run"
          title="Fit the whole run (0)"
          aria-keyshortcuts="0"
          onClick={() => onZoom("fit")}
        >
          Fit
        </button>
      ) : (
        <span className="timeline-fit" aria-hidden="true">
          Fit
        </span>
      )}
      <IconButton
        label="Zoom out"
        title="Zoom out (−)"
        aria-keyshortcuts="-"
        aria-disabled={!view.window}
        onClick={() => onZoom("out")}
      >
        <ZoomOut size={15} />
      </IconButton>
      <IconButton
        ref={zoomInRef}
        label="Zoom in"
        title="Zoom in (+)"
        aria-keyshortcuts="="
        aria-disabled={shownWindow(view).span <= minimumSpan(view.fit)}
        onClick={() => onZoom("in")}
      >
        <ZoomIn size={15} />
      </IconButton>
    </div>
  );
}

interface PositionSliderProps extends ControlProps {
  readonly rowsId: string;
  readonly onView: (view: TimelineView) => void;
}

export function PositionSlider({view, handOffFocus, rowsId, onView}: PositionSliderProps) {
  const {start, span} = shownWindow(view);

  function onBarClick({target, currentTarget, clientX}: MouseEvent): void {
    // Clicks on the thumb bubble up to here; without this check they would recentre the window.
    if (target !== currentTarget) return;
    const {left, width} = currentTarget.getBoundingClientRect();
    // Centres the window on the click: with a fit of 1000 and a span of 200, a click at 150 of 200
    // pixels gives 750 − 100 = 650.
    onView(panTo(view, ((clientX - left) / width) * view.fit - span / 2));
  }

  function onKeyDown(event: KeyboardEvent): void {
    const next = applySliderKey(view, event.key);
    if (!next) return;
    event.preventDefault();
    onView(next);
  }

  // The value is the share of the distance the window can travel, so its end position reads 100:
  // start 650 and span 200 of 1000 give 650 / 800, or 81. The thumb is placed by shares of the
  // whole fit instead, here 0.65 and 0.2. The span must be below the fit, or the divisor is zero.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the thumb takes the keys
    <div className="timeline-slider" onClick={onBarClick}>
      <div
        ref={handOffFocus}
        role="slider"
        tabIndex={0}
        className="timeline-thumb"
        aria-label="Timeline position"
        aria-orientation="horizontal"
        aria-controls={rowsId}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={Math.round((start / (view.fit - span)) * 100)}
        aria-valuetext={positionText({start, span}, view.latest)}
        style={{"--thumb-start": start / view.fit, "--thumb-length": span / view.fit}}
        onKeyDown={onKeyDown}
      />
    </div>
  );
}
