import type {FeatureContext} from "./context.ts";

export function startDictation({services, channels, getOwner}: FeatureContext) {
  return services.dictation?.registerDictation({...channels, getOwner});
}
