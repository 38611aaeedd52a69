import {useStore} from "#src/lib/state/use-store.ts";
import {type WindowsState, windowClaims} from "./window-claims.ts";

const loaded = {get: windowClaims.loaded, subscribe: windowClaims.subscribe};

export function useWindowClaims(): WindowsState {
  return useStore(windowClaims);
}

export function useWindowClaimsLoaded(): boolean {
  return useStore(loaded);
}
