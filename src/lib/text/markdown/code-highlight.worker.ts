import type {HighlightRequest} from "./code-segments.ts";
import {tokenizeCode} from "./tokenize-code.ts";

addEventListener("message", async ({data: {code, language}}: MessageEvent<HighlightRequest>) => {
  // Code stays plain when a grammar fails to load.
  postMessage(await tokenizeCode(code, language).catch(() => undefined));
});
