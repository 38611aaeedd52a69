import {useState} from "react";
import {copy} from "#src/lib/clipboard.ts";
import {useTimeout} from "#src/lib/state/use-timeout.ts";
import {CopyControl, type CopyState} from "./copy-control.tsx";

const COPIED_MS = 2000;

export interface CopyAnswerButtonProps {
  readonly text: string;
  readonly label?: string;
  readonly compact?: boolean;
}

export function CopyAnswerButton({text, label = "Copy answer", compact = false}: CopyAnswerButtonProps) {
  const [attempt, setAttempt] = useState<{readonly text: string; readonly state: CopyState}>();
  if (attempt && attempt.text !== text) setAttempt(undefined);
  const state = attempt?.state ?? "idle";

  useTimeout(state === "copied", COPIED_MS, () => setAttempt(undefined));

  const copyText = async () => {
    const started = {text, state: "copying"} as const;
    setAttempt(started);
    const outcome = await copy(text).then(
      () => "copied" as const,
      () => "error" as const,
    );
    setAttempt(current => (current === started ? {text, state: outcome} : current));
  };

  return <CopyControl state={state} label={label} compact={compact} onCopy={copyText} />;
}
