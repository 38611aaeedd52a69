import {useLayoutEffect, useState} from "react";
import {shallowEqual} from "#src/lib/state/shallow-equal.ts";

const FALLBACK_CHARACTER_PX = 7;
const UNMEASURED = {width: 0, font: ""};

const labelWidths = new Map<string, number>();
let context: CanvasRenderingContext2D | null | undefined;

/** Digits are tabular, so measuring each as "0" lets one cache entry serve many labels. */
export function measureLabel(font: string, label: string): number {
  const text = label.replace(/\d/g, "0");
  const key = `${font}\n${text}`;
  let width = labelWidths.get(key);
  if (width === undefined) {
    context ??= document.createElement("canvas").getContext("2d");
    if (context) context.font = font;
    width = context?.measureText(text).width ?? FALLBACK_CHARACTER_PX * text.length;
    labelWidths.set(key, width);
  }
  return width;
}

/** Measures the element that gets `ref`. The width is 0 while there is none. */
export function useTimelineScale() {
  const [element, ref] = useState<HTMLElement | null>(null);
  const [size, setSize] = useState(UNMEASURED);

  useLayoutEffect(() => {
    if (!element) return setSize(UNMEASURED);
    const measure = () => {
      const {fontWeight, fontSize, fontFamily} = getComputedStyle(element);
      const next = {width: element.clientWidth, font: `${fontWeight} ${fontSize} ${fontFamily}`};
      setSize(held => (shallowEqual(held, next) ? held : next));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [element]);

  return {ref, element, ...size};
}

export type TimelineScale = ReturnType<typeof useTimelineScale>;
