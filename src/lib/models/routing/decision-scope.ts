import {useEffect} from "react";
import {createStore} from "#src/lib/state/store.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import type {HarnessId} from "../harness/harness-catalog.ts";

export interface DecisionSelection {
  readonly accountId: string;
  readonly modelId: string;
  /** Whether the router chooses the model for the next message. */
  readonly autoModel: boolean;
}

/** What the composer shares with the reply chips and the settings row, which are not its descendants. */
export interface DecisionScope {
  readonly roomId: string;
  readonly token: string;
  readonly harness?: HarnessId | undefined;
  readonly selection?: DecisionSelection | undefined;
}

const published = createStore<DecisionScope | undefined>(undefined);

export function usePublishDecisionScope(
  roomId: string,
  token: string,
  harness: HarnessId | undefined,
  {accountId, modelId, autoModel}: DecisionSelection,
): void {
  useEffect(() => {
    if (!roomId || !token) return;
    const selection = accountId && modelId ? {accountId, modelId, autoModel} : undefined;
    const scope = {roomId, token, harness, selection};
    published.set(scope);
    // Another publisher may have taken over meanwhile.
    return () => published.update(current => (current === scope ? undefined : current));
  }, [roomId, token, harness, accountId, modelId, autoModel]);
}

/** Undefined while no project is open. */
export const useDecisionScope = (): DecisionScope | undefined => useStore(published);
