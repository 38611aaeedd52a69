import {Button, StatusLine} from "../kit/controls.tsx";
import {QuietCube} from "../people/emblems/emblem-variants.tsx";
import {TobbleMark} from "../people/emblems/tobble-mark.tsx";
import {OpeningScreen, StartScreen, WELCOME_SEED} from "../sign-in/start-screen.tsx";

export function LoadingScreen() {
  return (
    <OpeningScreen label="Restoring your account">
      <TobbleMark />
    </OpeningScreen>
  );
}

export interface ReconnectScreenProps {
  readonly error: string;
  readonly onRetry: () => void;
  readonly onSignIn: () => void;
}

export function ReconnectScreen({error, onRetry, onSignIn}: ReconnectScreenProps) {
  return (
    <StartScreen>
      <QuietCube seed={WELCOME_SEED} />
      <h1>A moment to reconnect.</h1>
      <StatusLine>{error}</StatusLine>
      <div className="start-actions">
        <Button kind="primary" onClick={onRetry}>
          Retry connection
        </Button>
        <Button onClick={onSignIn}>Sign in instead</Button>
      </div>
    </StartScreen>
  );
}
