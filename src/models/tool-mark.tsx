import {HARNESS_TOOL_NAMES} from "../lib/models/model-names.ts";
import {HARNESS_ICONS, logoMask} from "../lib/models/provider-logos.ts";

export interface ToolMarkProps {
  readonly tool: keyof typeof HARNESS_TOOL_NAMES;
  readonly size?: number;
  readonly className?: string;
  /** False when a text beside it already names the tool. */
  readonly labelled?: boolean;
}

/** The logo of the local coding tool that a session or message was imported from. */
export function ToolMark({tool, size = 14, className = "tool-mark", labelled = true}: ToolMarkProps) {
  const accessibility = labelled
    ? {role: "img", "aria-label": HARNESS_TOOL_NAMES[tool]}
    : {"aria-hidden": true};
  return <span className={className} style={logoMask(HARNESS_ICONS[tool], size)} {...accessibility} />;
}
