import {getAccountToken} from "../lib/service/account-token.ts";
import type {ProjectRailController} from "../lib/workspace/rail/use-project-rail.ts";
import {createAccountFlow} from "./account-flow.ts";
import {createPendingInvitation} from "./pending-invitation.ts";
import {createProjectNavigation} from "./project-navigation.ts";
import {createRootStore} from "./root-state.ts";

/** Wires up the state and flows behind `AppRoot`. */
export function createRoot() {
  const store = createRootStore(getAccountToken);
  const invitation = createPendingInvitation(store);
  /** The rail controller from the latest render. */
  const rail: {current?: ProjectRailController} = {};
  const navigation = createProjectNavigation({root: store, invitation, rail: () => rail.current});
  const {cancelSwitch} = navigation;
  const account = createAccountFlow({root: store, invitation, cancelSwitch});
  return {store, invitation, rail, navigation, account};
}

export type Root = ReturnType<typeof createRoot>;
