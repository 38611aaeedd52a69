import {Component, type ReactNode} from "react";
import {Button, StatusLine} from "../kit/controls.tsx";
import {QuietCube} from "../people/emblems/emblem-variants.tsx";
import {StartScreen, WELCOME_SEED} from "../sign-in/start-screen.tsx";

/** Keeps the window usable when a screen fails or cannot be fetched, as after an update of the service's pages. */
export class ScreenGuard extends Component<{readonly children: ReactNode}, {readonly hasFailed: boolean}> {
  override state = {hasFailed: false};

  static getDerivedStateFromError() {
    return {hasFailed: true};
  }

  override render(): ReactNode {
    if (!this.state.hasFailed) return this.props.children;
    return (
      <StartScreen>
        <QuietCube seed={WELCOME_SEED} />
        <h1>This screen didn’t open.</h1>
        <StatusLine>Reload to try again. What you sent is safe with your projects.</StatusLine>
        <Button kind="primary" onClick={() => location.reload()}>
          Reload
        </Button>
      </StartScreen>
    );
  }
}
