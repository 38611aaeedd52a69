const CONTROLS = "button, input, select, textarea, a[href], [tabindex]";

const hasLayout = (element: Element) => element.getClientRects().length > 0;

/** The element is on screen or could be scrolled there. */
export function isElementVisible(element: Element): boolean {
  return hasLayout(element) && (element.checkVisibility?.({visibilityProperty: true}) ?? true);
}

/** The elements of a container that Tab reaches, in document order. */
export function focusableElements(container: ParentNode): HTMLElement[] {
  return [...container.querySelectorAll<HTMLElement>(CONTROLS)].filter(
    element =>
      element.tabIndex >= 0 &&
      !element.matches(":disabled") &&
      !element.closest("[hidden], [inert], [aria-hidden='true']") &&
      hasLayout(element),
  );
}

/** The element that Tab reaches after the given one and its contents. */
export function nextFocusableAfter(element: HTMLElement): HTMLElement | undefined {
  return focusableElements(element.ownerDocument).find(
    candidate =>
      element.compareDocumentPosition(candidate) & Node.DOCUMENT_POSITION_FOLLOWING &&
      !element.contains(candidate),
  );
}

/** The primary pointer is a finger. */
export function isCoarsePointer(): boolean {
  return globalThis.matchMedia?.("(pointer: coarse)").matches ?? false;
}
