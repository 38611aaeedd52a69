/*
 * Loads brand logos from the icon package and groups them in two lookup tables, one for model
 * providers and one for coding agents. The `?raw` suffix makes the bundler hand over each file's
 * text, so a table value is markup ready to be inlined, not a URL. `as const satisfies` checks
 * that the values are strings while keeping the exact keys, which the key type below depends on.
 * The variable name doubles as the key, except for `claudeCode`, stored under "claude-code".
 */
import ai21 from "@lobehub/icons-static-svg/icons/ai21.svg?raw";
import anthropic from "@lobehub/icons-static-svg/icons/anthropic.svg?raw";
import bytedance from "@lobehub/icons-static-svg/icons/bytedance.svg?raw";
import claudeCode from "@lobehub/icons-static-svg/icons/claudecode.svg?raw";
import codex from "@lobehub/icons-static-svg/icons/codex.svg?raw";
import cohere from "@lobehub/icons-static-svg/icons/cohere.svg?raw";
import deepseek from "@lobehub/icons-static-svg/icons/deepseek.svg?raw";
import google from "@lobehub/icons-static-svg/icons/google.svg?raw";
import meta from "@lobehub/icons-static-svg/icons/meta.svg?raw";
import microsoft from "@lobehub/icons-static-svg/icons/microsoft.svg?raw";
import minimax from "@lobehub/icons-static-svg/icons/minimax.svg?raw";
import mistral from "@lobehub/icons-static-svg/icons/mistral.svg?raw";
import moonshot from "@lobehub/icons-static-svg/icons/moonshot.svg?raw";
import nousresearch from "@lobehub/icons-static-svg/icons/nousresearch.svg?raw";
import nvidia from "@lobehub/icons-static-svg/icons/nvidia.svg?raw";
import openai from "@lobehub/icons-static-svg/icons/openai.svg?raw";
import opencode from "@lobehub/icons-static-svg/icons/opencode.svg?raw";
import perplexity from "@lobehub/icons-static-svg/icons/perplexity.svg?raw";
import pi from "@lobehub/icons-static-svg/icons/pi.svg?raw";
import qwen from "@lobehub/icons-static-svg/icons/qwen.svg?raw";
import xai from "@lobehub/icons-static-svg/icons/xai.svg?raw";
import zai from "@lobehub/icons-static-svg/icons/zai.svg?raw";

/** Model provider logos as SVG markup: paths of one colour on a 24 by 24 grid. */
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

/**
 * Follows the table, so adding or removing a logo changes this union. The agent logos are outside
 * it: "openai" is a key and "codex" is not.
 */
export type ProviderIconKey = keyof typeof PROVIDER_ICONS;

/** Coding agent logos by harness id. */
export const HARNESS_ICONS = {
  opencode,
  pi,
  "claude-code": claudeCode,
  codex,
} as const satisfies Record<string, string>;
