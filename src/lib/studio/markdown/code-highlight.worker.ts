import type {HighlightRequest, HighlightResponse} from "./code-segments.ts";
import {tokenizeCode} from "./tokenize-code.ts";

addEventListener("message", async ({data: {id, code, language}}: MessageEvent<HighlightRequest>) => {
  // Code stays plain when a grammar fails to load.
  const segments = await tokenizeCode(code, language).catch(() => undefined);
  postMessage({id, segments} satisfies HighlightResponse);
});
