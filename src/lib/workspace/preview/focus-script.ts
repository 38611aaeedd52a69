/** The `type` of the message in which the frame reports that the pointer is over it, or that the user clicked. */
export const PREVIEW_INPUT_MESSAGE = "lumora:preview-input";

/** Proves that a report comes from this script. The page's own scripts never see it. */
export const PREVIEW_INPUT_TOKEN = crypto.getRandomValues(new Uint32Array(4)).join("-");

/**
 * Markup for the start of a preview, before any code of the page. It reports the pointer and clicks, and keeps pages
 * that focus a field or open a dialog from taking the focus from the rest of the window. A page can get round the
 * latter; `createFocusGuard` handles that.
 */
export const focusScript = (hasFocus: boolean): string => `<script>(() => {
  "use strict";
  document.currentScript.remove();
  const post = parent.postMessage.bind(parent);
  const documentHasFocus = document.hasFocus.bind(document);
  let isActive = ${hasFocus};
  const mayFocus = () => isActive || documentHasFocus();

  let clickedAt = -Infinity;
  // The page can replace every property of an event but \`isTrusted\`.
  const reportInput = (target, type, isClick) => target.addEventListener(type, ({isTrusted}) => {
    if (!isTrusted) return;
    if (isClick) {
      isActive = true;
      clickedAt = performance.now();
    }
    post({type: "${PREVIEW_INPUT_MESSAGE}", token: "${PREVIEW_INPUT_TOKEN}", isClick}, "*");
  }, {capture: target === window});
  reportInput(document.documentElement, "pointerenter", false);
  reportInput(window, "mousedown", true);
  reportInput(window, "pointerup", true);

  // If the window takes the focus back before it hears of a click, the clicked field gets it again afterwards.
  let clickedField;
  addEventListener("blur", ({target}) => {
    if (target === window) isActive = false;
    else if (performance.now() - clickedAt < 1000) clickedField = target;
  }, true);
  addEventListener("focus", ({target}) => {
    if (target !== window) return;
    if (document.activeElement === document.body) clickedField?.focus();
    clickedField = undefined;
  }, true);

  for (const owner of [window, HTMLElement.prototype, SVGElement.prototype]) {
    const {focus} = owner;
    owner.focus = function (...options) {
      if (mayFocus()) focus.apply(this, options);
    };
  }
  const {showModal} = HTMLDialogElement.prototype;
  HTMLDialogElement.prototype.showModal = function () {
    const {inert} = this;
    // Opening an inert dialog moves no focus.
    this.inert = inert || !mayFocus();
    try {
      showModal.call(this);
    } finally {
      this.inert = inert;
    }
  };
})();</script>`;
