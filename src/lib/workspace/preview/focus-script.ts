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
  const monotonicNow = performance.now.bind(performance);
  const {now} = Date;
  const timeStampOf = Function.call.bind(Object.getOwnPropertyDescriptor(Event.prototype, "timeStamp").get);
  let isActive = ${hasFocus};
  const mayFocus = () => isActive || documentHasFocus();

  let clickedAt = -Infinity;
  // The page can replace every property of an event but \`isTrusted\`.
  const reportInput = (target, type, isClick) => target.addEventListener(type, event => {
    if (!event.isTrusted) return;
    if (isClick) {
      isActive = true;
      clickedAt = monotonicNow();
    }
    // A busy page handles a click late, when the user may already be typing elsewhere.
    const at = now() - (monotonicNow() - timeStampOf(event));
    post({type: "${PREVIEW_INPUT_MESSAGE}", token: "${PREVIEW_INPUT_TOKEN}", isClick, at}, "*");
  }, {capture: target === window});
  reportInput(document.documentElement, "pointerenter", false);
  reportInput(window, "mousedown", true);
  reportInput(window, "pointerup", true);

  // If the window takes the focus back before it hears of a click, the clicked field gets it again afterwards.
  let clickedField;
  addEventListener("blur", ({target}) => {
    if (target === window) isActive = false;
    else if (monotonicNow() - clickedAt < 1000) clickedField = target;
  }, true);
  addEventListener("focus", ({target}) => {
    if (target !== window) return;
    if (document.activeElement === document.body) clickedField?.focus({preventScroll: true});
    clickedField = undefined;
  }, true);

  const guard = (name, ...owners) => {
    for (const owner of owners) {
      const method = owner[name];
      owner[name] = function (...options) {
        if (mayFocus()) method.apply(this, options);
      };
    }
  };
  guard("focus", window, HTMLElement.prototype, SVGElement.prototype);
  guard("select", HTMLInputElement.prototype, HTMLTextAreaElement.prototype);
  for (const name of ["show", "showModal"]) {
    const open = HTMLDialogElement.prototype[name];
    HTMLDialogElement.prototype[name] = function () {
      const {inert} = this;
      // Opening an inert dialog moves no focus.
      this.inert = inert || !mayFocus();
      try {
        open.call(this);
      } finally {
        this.inert = inert;
      }
    };
  }
})();</script>`;
