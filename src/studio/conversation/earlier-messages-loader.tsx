import {type RefObject, useEffect, useEffectEvent, useRef} from "react";
import {ErrorLine, Spinner, StatusLine} from "#src/kit/controls.tsx";

const EARLIER_MESSAGES_MARGIN_PX = 400;
const MESSAGES_LOAD_ERROR = "Messages could not be loaded.";

interface EarlierMessagesLoaderProps {
  readonly loading: boolean;
  readonly error: string;
  /** No page has loaded yet. */
  readonly initial: boolean;
  readonly scroller: RefObject<HTMLElement | null>;
  /** The top is checked again when this changes. */
  readonly layoutKey: string;
  readonly onLoad: () => void;
  /** Called repeatedly while the top of the transcript is near. */
  readonly onReachTop: () => void;
}

/** Loads the previous page as the reader nears the top. Its button is there for the keyboard. */
export function EarlierMessagesLoader({
  loading,
  error,
  initial,
  scroller,
  layoutKey,
  onLoad,
  onReachTop,
}: EarlierMessagesLoaderProps) {
  const sentinel = useRef<HTMLDivElement>(null);
  const loadButton = useRef<HTMLButtonElement>(null);
  const retryHadFocus = useRef(false);
  const reachTop = useEffectEvent(onReachTop);

  const isAutomatic = !initial && !loading && !error;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new observer reports its state again
  useEffect(() => {
    const root = scroller.current;
    if (!isAutomatic || !root || !sentinel.current) return;
    let isNear = false;
    const check = () => isNear && reachTop();
    const observer = new IntersectionObserver(
      changes => {
        isNear = changes.at(-1)?.isIntersecting ?? false;
        check();
      },
      {root, rootMargin: `${EARLIER_MESSAGES_MARGIN_PX}px 0px 0px`},
    );
    observer.observe(sentinel.current);
    root.addEventListener("scroll", check, {passive: true});
    return () => {
      observer.disconnect();
      root.removeEventListener("scroll", check);
    };
  }, [isAutomatic, scroller, layoutKey]);

  useEffect(() => {
    if (loading || !retryHadFocus.current) return;
    retryHadFocus.current = false;
    if (!error && document.activeElement === document.body) loadButton.current?.focus({preventScroll: true});
  }, [loading, error]);

  const retry = () => {
    retryHadFocus.current = sentinel.current?.parentElement?.contains(document.activeElement) ?? false;
    onLoad();
  };

  return (
    <div className="earlier-messages">
      <div ref={sentinel} className="earlier-messages-sentinel" />
      {error && <ErrorLine onRetry={retry}>{initial ? MESSAGES_LOAD_ERROR : error}</ErrorLine>}
      {!error && initial && <StatusLine kind="busy">Loading messages…</StatusLine>}
      {!error && !initial && (
        <button
          ref={loadButton}
          type="button"
          className="earlier-messages-load"
          aria-busy={loading}
          aria-disabled={loading}
          onClick={onLoad}
        >
          {loading && <Spinner />}
          {loading ? "Loading earlier messages…" : "Load earlier messages"}
        </button>
      )}
    </div>
  );
}
