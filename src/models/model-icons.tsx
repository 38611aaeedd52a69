import {Box, Sparkles} from "lucide-react";
import type {ModelInfo} from "#shared/service/records.ts";
import type {HarnessId} from "../lib/models/harness/harness-catalog.ts";
import {modelProvider} from "../lib/models/model-names.ts";
import {HARNESS_ICONS, PROVIDER_ICONS} from "../lib/models/provider-logos.ts";
import {Logo} from "./logo.tsx";

const ICON_SIZE = 18;

export function ProviderIcon({model}: {model: Pick<ModelInfo, "id" | "provider">}) {
  const {name, icon} = modelProvider(model);
  return icon ? (
    <Logo markup={PROVIDER_ICONS[icon]} size={ICON_SIZE} label={name} />
  ) : (
    <Box role="img" aria-label={name} size={ICON_SIZE} />
  );
}

export function HarnessIcon({harness, size = ICON_SIZE}: {harness: HarnessId; size?: number}) {
  return <Logo markup={HARNESS_ICONS[harness]} size={size} />;
}

export function RouterIcon() {
  return <Sparkles size={ICON_SIZE} aria-hidden="true" />;
}
