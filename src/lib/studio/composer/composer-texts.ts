import type {ComposerView} from "./composer-core.ts";

/** The text field's placeholder and accessible name. */
export function fieldTexts(view: ComposerView, hasQuestion: boolean): {placeholder: string; label: string} {
  if (view.foreign)
    return {placeholder: "Send a message for approval…", label: "Message this session for approval"};
  if (view.askingAi)
    return {
      placeholder:
        hasQuestion && !view.queueMode ? "Answer the agent’s question…" : "Ask, build, or change anything…",
      label: "Ask your model to build",
    };
  const withoutSession = view.threadId ? "Syncing this session…" : "Start a new session to send a message…";
  return {
    placeholder: view.hasSession ? "Message your team…" : withoutSession,
    label: "Message everyone in the session",
  };
}

/** The send button's accessible name and tooltip, and whether it queues behind a live run. */
export function sendButtonTexts(view: ComposerView): {label: string; title: string; queues: boolean} {
  if (!view.askingAi)
    return {
      label: view.foreign ? "Send for approval" : "Send to team",
      title: "Send to team · Enter",
      queues: false,
    };
  return view.queueMode && !view.steerTarget
    ? {label: "Queue for AI", title: "Queue request · Enter", queues: true}
    : {label: "Send to AI", title: "Send message · Enter", queues: false};
}
