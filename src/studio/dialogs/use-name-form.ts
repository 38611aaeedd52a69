import {type FormEvent, useState} from "react";
import {useAction} from "#src/lib/service/use-action.ts";
import {useStudio} from "../studio-context.ts";

/** A dialog's form with one required text. Success closes the dialog; a failure keeps the text. */
export function useNameForm(initial: string, save: (trimmed: string) => Promise<void>) {
  const {closeDialog} = useStudio();
  const [value, onValue] = useState(initial);
  const {run, pending, error} = useAction(save, {onSuccess: closeDialog});
  const trimmed = value.trim();
  return {
    field: {value, onValue, required: true},
    pending,
    error,
    canSubmit: trimmed !== "" && !pending,
    submitDialog(event: FormEvent): void {
      event.preventDefault();
      if (trimmed) void run(trimmed);
    },
  };
}
