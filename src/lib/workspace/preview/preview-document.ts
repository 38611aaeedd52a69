import {DEFAULT_CURSOR_SVG, svgCursorCss} from "#src/lib/people/personal/personal-cursor.ts";
import type {SharedFiles} from "#src/lib/studio/room/room-document.ts";

/** The `type` of the message that sets the frame's cursor. */
export const PREVIEW_CURSOR_MESSAGE = "lumora:cursor";
/** The `type` of the message in which the frame reports the pointer. */
export const PREVIEW_POINTER_MESSAGE = "orbelle-preview-pointer";

export const DEFAULT_PREVIEW_CURSOR = svgCursorCss(DEFAULT_CURSOR_SVG);

const MAX_CURSOR_LENGTH = 16_000;
const POINTER_THROTTLE_MS = 50;

// `:where` has no specificity, so the page's own cursor rules win.
const INJECTED_BLOCK = `<style>:where(html, body, a, button, summary, select) {cursor: var(--lumora-cursor, ${DEFAULT_PREVIEW_CURSOR})}</style>
<script>(() => {
  const host = window.parent;
  const root = document.documentElement;
  const report = (kind, x, y) => host.postMessage({type: "${PREVIEW_POINTER_MESSAGE}", kind, x, y}, "*");
  let lastMove = -Infinity;
  window.addEventListener("message", ({source, data}) => {
    if (source !== host || data?.type !== "${PREVIEW_CURSOR_MESSAGE}") return;
    if (typeof data.cursor === "string" && data.cursor.length < ${MAX_CURSOR_LENGTH})
      root.style.setProperty("--lumora-cursor", data.cursor);
  });
  document.addEventListener("pointermove", ({clientX, clientY}) => {
    const now = performance.now();
    if (now - lastMove < ${POINTER_THROTTLE_MS}) return;
    lastMove = now;
    report("move", clientX / Math.max(1, window.innerWidth), clientY / Math.max(1, window.innerHeight));
  });
  root.addEventListener("pointerleave", () => report("leave", 0, 0));
  window.addEventListener("blur", () => report("leave", 0, 0));
})();</script>`;

/** Comments, scripts and styles match whole, so that text inside them is never mistaken for a tag. */
const MARKUP =
  /<!--[\s\S]*?(?:-->|$)|<(script|style)(?=[\s>])[\s\S]*?(?:<\/\1\s*>|$)|<link\s[^>]*>|<\/body>/gi;
const EMPTY_SCRIPT = /^<script(\s[^>]*)>\s*<\/script>$/i;
const HREF = /\shref\s*=\s*(["'])(.*?)\1/i;
const SRC = /\s+src\s*=\s*(["'])(.*?)\1/i;

/** References are relative to the project root, wherever the page is. */
function resolve(files: SharedFiles, reference: string | undefined): string | undefined {
  const path = reference?.replace(/^(?:\.\/)?\/?/, "");
  return path !== undefined && Object.hasOwn(files, path) ? files[path] : undefined;
}

function inlineStyleSheet(files: SharedFiles, tag: string): string {
  const css = resolve(files, HREF.exec(tag)?.[2]);
  return css === undefined ? tag : `<style>${css.replace(/<\/style/gi, "<\\/style")}</style>`;
}

function inlineScript(files: SharedFiles, element: string): string {
  const attributes = EMPTY_SCRIPT.exec(element)?.[1] ?? "";
  const code = resolve(files, SRC.exec(attributes)?.[2]);
  if (code === undefined) return element;
  return `<script${attributes.replace(SRC, "")}>${code.replace(/<\/script/gi, "<\\/script")}</script>`;
}

/**
 * Bundles the project's page into one document for a sandboxed frame, which cannot fetch the other files.
 * Returns "" when the project has no page.
 */
export function buildPreviewDocument(files: SharedFiles): string {
  const page = files["index.html"] || files["public/index.html"];
  if (!page) return "";
  let isInjected = false;
  const html = page.replace(MARKUP, markup => {
    if (/^<link/i.test(markup)) return inlineStyleSheet(files, markup);
    if (/^<script/i.test(markup)) return inlineScript(files, markup);
    if (isInjected || markup.toLowerCase() !== "</body>") return markup;
    isInjected = true;
    return INJECTED_BLOCK + markup;
  });
  return isInjected ? html : html + INJECTED_BLOCK;
}
