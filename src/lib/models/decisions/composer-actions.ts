/** Requests to the composer, such as those of a reply's decision card. */

import {fieldOf, textOf} from "#shared/service/fields.ts";
import {eventDetail} from "#src/lib/event-detail.ts";
import {useEventListener} from "#src/lib/state/use-event-listener.ts";
import {persist} from "#src/lib/storage/preferences.ts";
import {type EffortChoice, isEffortChoice} from "../effort/effort-levels.ts";
import {MODEL_PREFERENCE, pinModelChoice} from "../routing/model-choice.ts";

/**
 * The senders and the listeners below share these names, so both sides must change together.
 */
const PIN_MODEL_EVENT = "lumora:pin-model";
const COMPOSE_EVENT = "lumora:compose";
const MAX_MODEL_ID_LENGTH = 240;
const MAX_COMPOSE_LENGTH = 2000;

/**
 * Going through a window event lets the card reach the composer without a reference to it. With no
 * listener mounted, the request has no effect.
 */
export function requestPin(detail: {readonly modelId: string} | {readonly effort: string}): void {
  window.dispatchEvent(new CustomEvent(PIN_MODEL_EVENT, {detail}));
}

/** Adds the text to the draft without sending it. */
export function requestCompose(text: string): void {
  window.dispatchEvent(new CustomEvent(COMPOSE_EVENT, {detail: {text}}));
}

interface DecisionActions {
  readonly setModel: (modelId: string) => void;
  readonly setEffort: (effort: EffortChoice) => void;
  readonly changeDraft: (draft: string) => void;
  /**
   * A function, not a value, so the listener can ask for the draft when the event arrives.
   */
  readonly currentDraft: () => string;
}

export function useDecisionActions({setModel, setEffort, changeDraft, currentDraft}: DecisionActions): void {
  useEventListener(window, PIN_MODEL_EVENT, event => {
    const modelId = textOf(eventDetail(event), "modelId");
    const effort = fieldOf(eventDetail(event), "effort");
    // The event detail is checked again because any script can dispatch it. A usable model id wins
    // over an effort, and only a model choice is stored and pinned.
    if (modelId && modelId.length <= MAX_MODEL_ID_LENGTH) {
      setModel(modelId);
      persist(MODEL_PREFERENCE, modelId);
      pinModelChoice();
    } else if (isEffortChoice(effort)) setEffort(effort);
  });

  useEventListener(window, COMPOSE_EVENT, event => {
    const text = textOf(eventDetail(event), "text");
    // Text that is blank or too long is refused whole, not cut.
    if (!text?.trim() || text.length > MAX_COMPOSE_LENGTH) return;
    const draft = currentDraft().trimEnd();
    // Skips text the draft already ends with: "Fix it" plus "Add tests" gives two paragraphs, and
    // asking again changes nothing.
    if (!draft.endsWith(text)) changeDraft(draft ? `${draft}\n\n${text}` : text);
  });
}
