import {TextButton} from "../kit/controls.tsx";
import {useEventListener} from "../lib/state/use-event-listener.ts";
import "./people-panels-failure.css";

/** Replaces the chats and the party after an error, which is most often that their code could not be loaded. */
export function PeoplePanelsFailure({onRetry}: {readonly onRetry: () => void}) {
  useEventListener(window, "online", onRetry);
  return (
    <div className="people-panels-failure" role="status">
      Chats and party could not be loaded. <TextButton onClick={onRetry}>Try again</TextButton> or reload.
    </div>
  );
}
