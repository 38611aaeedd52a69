import {lazyComponent} from "../kit/lazy-component.tsx";
import {LoadingScreen} from "./start-screens.tsx";

export const Lobby = lazyComponent(() => import("../lobby/lobby.tsx"), <LoadingScreen />);
export const Studio = lazyComponent(() => import("../studio/studio.tsx"), <LoadingScreen />);
export const ProjectRail = lazyComponent(() => import("../workspace/rail/project-rail.tsx"));
export const PeoplePanels = lazyComponent(() => import("../people/people-panels.tsx"));
export const AccountDialog = lazyComponent(() => import("../account/account-dialog.tsx"));

/** Makes opening these instant, and possible after the network has gone down. */
export function preloadScreens(): void {
  Lobby.preload();
  Studio.preload();
  ProjectRail.preload();
  AccountDialog.preload();
}
