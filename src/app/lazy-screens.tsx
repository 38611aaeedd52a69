import {lazyComponent} from "../kit/lazy-component.tsx";
import {LoadingScreen} from "./start-screens.tsx";

export const Lobby = lazyComponent(() => import("../lobby/lobby.tsx"), <LoadingScreen />);
export const Studio = lazyComponent(() => import("../studio/studio.tsx"), <LoadingScreen />);

/** Makes switching between the two screens instant, and possible after the network has gone down. */
export function preloadScreens(): void {
  Lobby.preload();
  Studio.preload();
}
