import {HARNESS_TOOL_NAMES} from "../lib/models/model-names.ts";
import {HARNESS_ICONS} from "../lib/models/provider-logos.ts";
import {Logo} from "./logo.tsx";

export interface ToolMarkProps {
  readonly tool: keyof typeof HARNESS_TOOL_NAMES;
  readonly size?: number;
  readonly className?: string;
  /** False when a text beside it already names the tool. */
  readonly labelled?: boolean;
}

/** The logo of the local coding tool that a session or message was imported from. */
export function ToolMark({tool, size = 14, className = "tool-mark", labelled = true}: ToolMarkProps) {
  const label = labelled ? HARNESS_TOOL_NAMES[tool] : undefined;
  return <Logo markup={HARNESS_ICONS[tool]} size={size} label={label} className={className} />;
}
