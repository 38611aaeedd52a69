import {onTestFinished, vi} from "vitest";

/** A controllable visual viewport, since the test browser cannot pinch-zoom or show a software keyboard. */
export class FakeViewport extends EventTarget implements VisualViewport {
  offsetLeft = 0;
  offsetTop = 0;
  pageLeft = 0;
  pageTop = 0;
  width = innerWidth;
  height = innerHeight;
  scale = 1;
  onresize = null;
  onscroll = null;
  onscrollend = null;

  change(values: Partial<Record<"offsetLeft" | "offsetTop" | "width" | "height" | "scale", number>>): void {
    Object.assign(this, values);
    this.dispatchEvent(new Event("resize"));
  }
}

/** Replaces `window.visualViewport` until the test ends. */
export function fakeViewport(): FakeViewport {
  const viewport = new FakeViewport();
  const spy = vi.spyOn(window, "visualViewport", "get").mockReturnValue(viewport);
  onTestFinished(() => spy.mockRestore());
  return viewport;
}

/** Lets scroll events and resize observers run. */
export async function nextFrames(): Promise<void> {
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
}
