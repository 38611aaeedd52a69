/** Calls `place` now, and whenever scrolling or a resize may have moved an anchor. Returns a dispose function. */
export function trackLayout(observed: Iterable<Element>, place: () => void): () => void {
  // The observer also fires once before the first paint, when a new width has changed the height.
  const sizes = new ResizeObserver(place);
  for (const element of observed) sizes.observe(element);

  let frame = 0;
  // React and the viewport variables respond to a resize after this listener, and can move the anchor again.
  const onResize = () => {
    place();
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(place);
    });
  };

  const stop = new AbortController();
  const options = {capture: true, passive: true, signal: stop.signal};
  for (const target of [window, window.visualViewport]) {
    target?.addEventListener("resize", onResize, options);
    target?.addEventListener("scroll", place, options);
  }
  place();
  return () => {
    sizes.disconnect();
    stop.abort();
    cancelAnimationFrame(frame);
  };
}
