import {useMemo, useState} from "react";
import {useEventListener} from "#src/lib/state/use-event-listener.ts";
import {persist, stored} from "#src/lib/storage/preferences.ts";
import type {SmartRoutingState} from "./use-smart-routing.ts";

/** The preference that holds the id of the chosen model. */
export const MODEL_PREFERENCE = "model";
const MODEL_CHOICE_EVENT = "lumora:model-choice";

type ModelChoice = "auto" | "pinned";

export interface ModelChoiceState {
  readonly choice: ModelChoice;
  /** The choice is "auto" and smart routing is on. */
  readonly auto: boolean;
  readonly pin: () => void;
  /** Also switches smart routing on. */
  readonly chooseAuto: () => void;
}

const readModelChoice = (): ModelChoice => (stored("modelChoice") === "pinned" ? "pinned" : "auto");

function saveModelChoice(choice: ModelChoice): void {
  persist("modelChoice", choice);
  window.dispatchEvent(new CustomEvent(MODEL_CHOICE_EVENT, {detail: choice}));
}

export const pinModelChoice = (): void => saveModelChoice("pinned");

/** Like the chosen model itself, the choice does not follow other windows. */
export function useModelChoice(smart: SmartRoutingState, accountId: string): ModelChoiceState {
  const read = () => ({accountId, choice: readModelChoice()});
  const [held, setHeld] = useState(read);
  if (held.accountId !== accountId) setHeld(read());
  useEventListener(window, MODEL_CHOICE_EVENT, () => setHeld(read()));

  const {choice} = held;
  return useMemo(
    () => ({
      choice,
      auto: smart.value && choice === "auto",
      pin: pinModelChoice,
      chooseAuto() {
        saveModelChoice("auto");
        smart.set(true, "model-menu");
      },
    }),
    [choice, smart],
  );
}
