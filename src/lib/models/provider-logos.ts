import ai21 from "@lobehub/icons-static-svg/icons/ai21.svg?inline";
import anthropic from "@lobehub/icons-static-svg/icons/anthropic.svg?inline";
import bytedance from "@lobehub/icons-static-svg/icons/bytedance.svg?inline";
import claudeCode from "@lobehub/icons-static-svg/icons/claudecode.svg?inline";
import codex from "@lobehub/icons-static-svg/icons/codex.svg?inline";
import cohere from "@lobehub/icons-static-svg/icons/cohere.svg?inline";
import deepseek from "@lobehub/icons-static-svg/icons/deepseek.svg?inline";
import google from "@lobehub/icons-static-svg/icons/google.svg?inline";
import meta from "@lobehub/icons-static-svg/icons/meta.svg?inline";
import microsoft from "@lobehub/icons-static-svg/icons/microsoft.svg?inline";
import minimax from "@lobehub/icons-static-svg/icons/minimax.svg?inline";
import mistral from "@lobehub/icons-static-svg/icons/mistral.svg?inline";
import moonshot from "@lobehub/icons-static-svg/icons/moonshot.svg?inline";
import nousresearch from "@lobehub/icons-static-svg/icons/nousresearch.svg?inline";
import nvidia from "@lobehub/icons-static-svg/icons/nvidia.svg?inline";
import openai from "@lobehub/icons-static-svg/icons/openai.svg?inline";
import opencode from "@lobehub/icons-static-svg/icons/opencode.svg?inline";
import perplexity from "@lobehub/icons-static-svg/icons/perplexity.svg?inline";
import pi from "@lobehub/icons-static-svg/icons/pi.svg?inline";
import qwen from "@lobehub/icons-static-svg/icons/qwen.svg?inline";
import xai from "@lobehub/icons-static-svg/icons/xai.svg?inline";
import zai from "@lobehub/icons-static-svg/icons/zai.svg?inline";
import type {CSSProperties} from "react";

/** Model provider logos as data URLs. */
export const PROVIDER_ICONS = {
  ai21,
  anthropic,
  bytedance,
  cohere,
  deepseek,
  google,
  meta,
  microsoft,
  minimax,
  mistral,
  moonshot,
  nousresearch,
  nvidia,
  openai,
  perplexity,
  qwen,
  xai,
  zai,
} as const satisfies Record<string, string>;

export type ProviderIconKey = keyof typeof PROVIDER_ICONS;

/** Coding agent logos by harness id. */
export const HARNESS_ICONS = {
  opencode,
  pi,
  "claude-code": claudeCode,
  codex,
} as const satisfies Record<string, string>;

/**
 * Renders a logo as a CSS mask so that it takes the text colour, which an `<img>` cannot. The element needs its own
 * accessible name or `aria-hidden`.
 */
export function logoMask(icon: string, size: number): CSSProperties {
  return {
    display: "inline-block",
    flex: "none",
    width: size,
    height: size,
    background: "currentColor",
    mask: `url("${icon}") center / contain no-repeat`,
  };
}
