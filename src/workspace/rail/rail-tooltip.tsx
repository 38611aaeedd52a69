import {type FocusEvent, type PointerEvent, useEffect, useRef, useState} from "react";
import {createPortal} from "react-dom";
import {useEscape} from "#src/kit/hooks/use-escape.ts";
import type {RailTooltipContent} from "#src/lib/workspace/rail/rail-entries.ts";

const RAIL_TOOLTIP_DELAY_MS = 250;
const WARM_MS = 300;
const GAP_PX = 8;

/** When a tooltip was last shown or hidden. Not per component, because a project switch remounts the rail. */
let lastRailTooltipClose = Number.NEGATIVE_INFINITY;

interface TooltipPlacement {
  readonly key: string;
  readonly left: number;
  readonly top: number;
}

/** Decides which control's tooltip is open. None opens while `suppressed`. */
export function useRailTooltip(suppressed: boolean) {
  const [placement, setPlacement] = useState<TooltipPlacement | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  // A rail that mounts under a stationary mouse gets `pointerenter` too.
  const hasMouseMoved = useRef(false);
  useEffect(() => () => clearTimeout(timer.current), []);

  const hide = () => {
    clearTimeout(timer.current);
    if (placement) lastRailTooltipClose = performance.now();
    setPlacement(null);
  };
  useEscape("picker", hide, placement !== null);

  const request = (key: string, control: HTMLElement) => {
    clearTimeout(timer.current);
    if (suppressed) return;
    const show = () => {
      const {right, top, height} = control.getBoundingClientRect();
      lastRailTooltipClose = performance.now();
      setPlacement({key, left: right + GAP_PX, top: top + height / 2});
    };
    if (placement || performance.now() - lastRailTooltipClose < WARM_MS) show();
    else timer.current = setTimeout(show, RAIL_TOOLTIP_DELAY_MS);
  };

  return {
    placement,
    hide,
    /** Spread on each control. */
    triggerProps: (key: string) => ({
      onFocusCapture({currentTarget}: FocusEvent<HTMLElement>) {
        if (currentTarget.matches(":focus-visible")) request(key, currentTarget);
      },
      onBlur: hide,
      onPointerEnter({pointerType, currentTarget}: PointerEvent<HTMLElement>) {
        if (pointerType === "pen" || (pointerType === "mouse" && hasMouseMoved.current))
          request(key, currentTarget);
      },
      onPointerMove({pointerType, movementX, movementY, currentTarget}: PointerEvent<HTMLElement>) {
        if (hasMouseMoved.current || pointerType !== "mouse" || (movementX === 0 && movementY === 0)) return;
        hasMouseMoved.current = true;
        request(key, currentTarget);
      },
      onPointerLeave({currentTarget}: PointerEvent<HTMLElement>) {
        if (!currentTarget.matches(":focus-visible")) hide();
      },
    }),
  };
}

export interface RailTooltipProps {
  readonly placement: TooltipPlacement;
  readonly content: RailTooltipContent;
}

/** Hidden from screen readers, which get the same text from the control's label. */
export function RailTooltip({placement: {left, top}, content: {title, detail, shortcut}}: RailTooltipProps) {
  return createPortal(
    <div className="rail-tooltip" aria-hidden="true" style={{left, top}}>
      <div>
        <strong>{title}</strong>
        {detail && <span>{detail}</span>}
      </div>
      {shortcut && <kbd className="key-cap">{shortcut}</kbd>}
    </div>,
    document.body,
  );
}
