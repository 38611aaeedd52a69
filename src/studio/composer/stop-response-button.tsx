import {Square} from "lucide-react";
import {useEffectEvent, useLayoutEffect, useRef, useState} from "react";
import type {ModelInfo} from "#shared/service/records.ts";
import {shieldFromPresses} from "#src/kit/press-shield.ts";
import {messageModelLabel} from "#src/lib/models/model-names.ts";
import {shallowEqual} from "#src/lib/state/use-store.ts";
import {lastStoppableReply} from "#src/lib/studio/composer/send-targets.ts";
import {useRoom} from "#src/lib/studio/room/room-context.ts";
import {focusComposer, focusComposerArea} from "#src/lib/studio/state/studio-focus.ts";
import {useStudioState} from "../studio-context.ts";
import {useComposer} from "./composer-context.tsx";

export interface StopControlProps {
  readonly threadId: string;
  readonly models: readonly ModelInfo[];
}

/** The stop button of the session's live reply, if this member may stop it. */
export function StopControl({threadId, models}: StopControlProps) {
  const {cancelRun} = useComposer();
  const member = useStudioState(state => state.member);
  const target = useRoom(({messages, activeRuns, agentMode}) => {
    if (!activeRuns.some(run => run.threadId === threadId)) return undefined;
    const shown = messages.filter(message => message.threadId === threadId);
    const reply = lastStoppableReply(shown, activeRuns, member);
    return reply && {messageId: reply.id, modelName: messageModelLabel(reply, models, agentMode)};
  }, shallowEqual);
  return target && <StopResponseButton {...target} onStop={cancelRun} onVanishFocus={focusComposer} />;
}

interface StopResponseButtonProps {
  readonly messageId: string;
  readonly modelName: string;
  /** Resolves to false if the run could not be stopped. */
  readonly onStop: (messageId: string) => Promise<boolean>;
  /** Called when the button unmounts with the focus because the user stopped the reply. */
  readonly onVanishFocus: () => void;
}

function StopResponseButton({messageId, modelName, onStop, onVanishFocus}: StopResponseButtonProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [stoppingId, setStoppingId] = useState<string>();
  const isStopping = stoppingId === messageId;

  // When the reply ends by itself, an Enter meant for this button must not send the draft.
  const vanish = useEffectEvent(() => (isStopping ? onVanishFocus() : focusComposerArea()));
  useLayoutEffect(() => {
    const element = button.current;
    return () => {
      if (document.activeElement === element) vanish();
    };
  }, []);

  // When the next run starts, a press meant for the previous one must not stop it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the button changes its meaning with the run
  useLayoutEffect(() => shieldFromPresses(button.current), [messageId]);

  const stop = async () => {
    if (isStopping) return;
    setStoppingId(messageId);
    if (!(await onStop(messageId))) setStoppingId(id => (id === messageId ? undefined : id));
  };

  return (
    <button
      ref={button}
      type="button"
      className="composer-stop"
      aria-label={`Stop response from ${modelName}`}
      title="Stop response"
      // Not `disabled`, which would drop the keyboard focus.
      aria-disabled={isStopping}
      onClick={stop}
    >
      <Square size={12} fill="currentColor" />
    </button>
  );
}
