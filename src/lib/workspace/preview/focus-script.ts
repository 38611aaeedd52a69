/** The `type` of the message in which the frame reports that the user clicked in it. */
export const PREVIEW_CLICK_MESSAGE = "lumora:preview-click";

/** Proves that a report comes from this script. The page's own scripts never see it. */
export const PREVIEW_CLICK_TOKEN = crypto.getRandomValues(new Uint32Array(4)).join("-");

/**
 * Markup for the start of a preview, before any code of the page. It reports the user's clicks, and keeps pages
 * that focus a field, or open a dialog, from taking the focus from the rest of the window. A page can get round the
 * latter; `createFocusGuard` handles that.
 */
export const focusScript = (hasFocus: boolean): string => `<script>(() => {
  "use strict";
  document.currentScript.remove();
  const report = parent.postMessage.bind(parent);
  const documentHasFocus = document.hasFocus.bind(document);
  let isActive = ${hasFocus};
  const mayFocus = () => isActive || documentHasFocus();

  const onClick = ({isTrusted}) => {
    if (!isTrusted) return;
    isActive = true;
    report({type: "${PREVIEW_CLICK_MESSAGE}", token: "${PREVIEW_CLICK_TOKEN}"}, "*");
  };
  addEventListener("mousedown", onClick, true);
  addEventListener("pointerup", onClick, true);
  addEventListener("blur", ({target}) => {
    if (target === window) isActive = false;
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
