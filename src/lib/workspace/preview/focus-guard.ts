/** How long a move of the focus into the frame may precede the report of the click that caused it. */
const CLICK_REPORT_MS = 250;
/** While the user types elsewhere, the focus is taken back at once. */
const TYPING_MS = 500;
/** A field that lost the focus longer ago was left by the user, not robbed. */
const FIELD_LEFT_MS = 250;
const MAX_THEFTS = 5;
const THEFT_WINDOW_MS = 60_000;

export interface FocusGuardOptions {
  readonly frame: () => HTMLIFrameElement | null;
  /** The page keeps taking the focus. */
  readonly onAbuse: () => void;
}

/** In wall-clock time, which the frame's process shares. */
const inputTime = ({timeStamp}: Event) => Date.now() - (performance.now() - timeStamp);

/**
 * Lets a frame have the focus only after the user clicked in it or tabbed into it. A page can focus itself, and
 * would then receive what the user types into the rest of the window.
 */
export function createFocusGuard({frame, onAbuse}: FocusGuardOptions) {
  /** The user's last action led into the frame. */
  let isInvited = false;
  let isEntering = false;
  let isPointerOver = false;
  let wasTakenBack = false;
  let typedAt = Number.NEGATIVE_INFINITY;
  /** The user's last action outside the frame. */
  let lastInputAt = Number.NEGATIVE_INFINITY;
  let thefts: readonly number[] = [];
  let pending: ReturnType<typeof setTimeout> | undefined;
  let field: HTMLElement | null = null;
  let fieldLeftAt = Number.POSITIVE_INFINITY;
  /** Had the focus when the page took it. */
  let robbed: HTMLElement | null = null;

  const isInFrame = () => document.activeElement !== null && document.activeElement === frame();

  const cancelPending = () => {
    clearTimeout(pending);
    pending = undefined;
  };

  const takeBack = () => {
    cancelPending();
    if (!isInFrame()) return;
    wasTakenBack = true;
    thefts = [...thefts, performance.now()];
    robbed?.focus({preventScroll: true});
    if (isInFrame()) frame()?.blur();
    if (thefts.length >= MAX_THEFTS) onAbuse();
  };

  /** Moves the focus into the frame. The browser first reports that the window itself has gained it. */
  const enter = () => {
    isEntering = true;
    frame()?.focus();
    frame()?.contentWindow?.focus();
    isEntering = false;
    isInvited = true;
  };

  const onFocusChange = () => {
    if (!isInFrame() && pending !== undefined) {
      cancelPending();
      // An update replaced the frame, and the focus went with it.
      if (document.activeElement === document.body) robbed?.focus({preventScroll: true});
    }
    if (!isInFrame() || isInvited || pending !== undefined) return;
    const now = performance.now();
    robbed = now - fieldLeftAt < FIELD_LEFT_MS ? field : null;
    thefts = thefts.filter(at => now - at < THEFT_WINDOW_MS);
    // Taking the focus back closes a menu that the click opened, so a plausible click may be reported first.
    const mayBeClick = isPointerOver && thefts.length === 0 && now - typedAt > TYPING_MS;
    // Not in this event: the browser would still give the keys to the frame.
    pending = setTimeout(takeBack, mayBeClick ? CLICK_REPORT_MS : 0);
  };

  const onFocus = ({target}: FocusEvent) => {
    if (isEntering) return;
    if (!isInFrame()) {
      isInvited = false;
      if (target instanceof HTMLElement) {
        field = target;
        fieldLeftAt = Number.POSITIVE_INFINITY;
      }
    }
    onFocusChange();
  };

  const onBlur = ({target}: FocusEvent) => {
    if (isEntering) return;
    // When the whole window loses the focus, the field stays the active element.
    if (target === field && document.activeElement !== field) fieldLeftAt = performance.now();
    onFocusChange();
  };

  /** The user acts outside the frame. */
  const onInput = (event: Event) => {
    wasTakenBack = false;
    lastInputAt = inputTime(event);
    if (!isInFrame()) isInvited = false;
    if (event.type === "keydown") typedAt = performance.now();
  };

  const onPointerMove = ({target}: Event) => {
    if (target !== frame()) isPointerOver = false;
  };

  /** Runs after the page's handlers: an editor or a dialog may use the Tab key itself. */
  const onKey = ({key, defaultPrevented}: KeyboardEvent) => {
    if (key === "Tab" && !defaultPrevented) isInvited = true;
  };

  return {
    hasFocus: () => isInvited && isInFrame(),

    /** Keeps the focus in a frame that replaces one that had it. */
    enter,

    /** Call for each report that the pointer is over the frame, or that the user clicked in it, with its time. */
    reported(isClick: boolean, at: number): void {
      isPointerOver = true;
      if (!isClick || at < lastInputAt) return;
      cancelPending();
      isInvited = true;
      if (!wasTakenBack) return;
      // The report came late.
      wasTakenBack = false;
      thefts = thefts.slice(0, -1);
      enter();
    },

    /** Returns a dispose function, to call before the frame is removed. */
    watch(): () => void {
      const listeners = new AbortController();
      const options = {signal: listeners.signal, capture: true};
      if (document.activeElement instanceof HTMLElement && !isInFrame()) field = document.activeElement;
      addEventListener("focus", onFocus, options);
      addEventListener("blur", onBlur, options);
      for (const type of ["pointerdown", "keydown"]) addEventListener(type, onInput, options);
      addEventListener("pointermove", onPointerMove, options);
      addEventListener("keydown", onKey, {signal: listeners.signal});
      onFocusChange();
      return () => {
        listeners.abort();
        cancelPending();
        if (isInFrame() && !isInvited) robbed?.focus({preventScroll: true});
      };
    },
  };
}
