import {memo} from "react";
import {Notice, TextButton} from "#src/kit/controls.tsx";
import type {BrowserHandoff} from "#src/lib/studio/browser-handoff/handoff-responses.ts";
import {
  type BrowserHandoffOptions,
  useBrowserHandoff,
} from "#src/lib/studio/browser-handoff/use-browser-handoff.ts";
import {BrowserHandoffPane} from "./browser-handoff-pane.tsx";

function endText({mode, status}: Pick<BrowserHandoff, "mode" | "status">): string {
  const subject = mode === "login" ? "The sign-in window" : "The agent’s browser window";
  if (status === "unattended")
    return `${subject} closed because no one was watching it. Ask the agent to try again.`;
  if (status === "expired") return `${subject} timed out after 10 minutes. Ask the agent to try again.`;
  return `${subject} closed.`;
}

/** The agent's browser while it is handed to the session's owner, or a notice that it closed. */
export const BrowserHandoffSection = memo(function BrowserHandoffSection(props: BrowserHandoffOptions) {
  const {controller, state} = useBrowserHandoff(props);
  const {handoff, ended} = state;
  if (!controller) return null;
  if (handoff)
    return <BrowserHandoffPane key={handoff.id} handoff={handoff} state={state} controller={controller} />;
  return (
    ended && (
      <section aria-label="Agent browser">
        <Notice action={<TextButton onClick={controller.dismiss}>Dismiss</TextButton>}>
          {endText(ended)}
        </Notice>
      </section>
    )
  );
});
