import {useSyncExternalStore} from "react";
import {type WindowsState, windowClaims} from "./window-claims.ts";

export function useWindowClaims(): WindowsState {
  return useSyncExternalStore(windowClaims.subscribe, windowClaims.get);
}

export function useWindowClaimsLoaded(): boolean {
  return useSyncExternalStore(windowClaims.subscribe, windowClaims.loaded);
}
