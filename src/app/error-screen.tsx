import {Button, StatusLine} from "../kit/controls.tsx";
import {ChunkLoadError} from "../kit/lazy-component.tsx";
import {native} from "../lib/bridge.ts";
import {useEventListener} from "../lib/state/use-event-listener.ts";
import {QuietCube} from "../people/emblems/emblem-variants.tsx";
import {StartScreen, WELCOME_SEED} from "../sign-in/start-screen.tsx";

export interface ErrorScreenProps {
  readonly error: unknown;
  /** Starts over without navigating. Used on desktop, where the shell cancels `location.reload()`. */
  readonly onRestart: () => void;
  /** Set while a project is open, so that one that fails every time cannot lock the user out. */
  readonly onLeaveProject?: () => void;
}

/** Replaces a screen that threw while rendering or whose code could not be loaded. */
export function ErrorScreen({error, onRestart, onLeaveProject}: ErrorScreenProps) {
  // Browsers can cache a failed import for the life of the document, so only a reload reliably retries it.
  useEventListener(window, "online", reloadPage, {enabled: !native && error instanceof ChunkLoadError});

  return (
    <StartScreen>
      <QuietCube seed={WELCOME_SEED} />
      <h1>This screen didn’t open.</h1>
      <StatusLine>Reload to try again. What you sent is safe with your projects.</StatusLine>
      <div className="start-actions">
        <Button kind="primary" onClick={native ? onRestart : reloadPage}>
          Reload
        </Button>
        {onLeaveProject && <Button onClick={onLeaveProject}>Back to your projects</Button>}
      </div>
    </StartScreen>
  );
}

function reloadPage(): void {
  location.reload();
}
