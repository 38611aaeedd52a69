import {splitMarkdownBlocks} from "./markdown-blocks.ts";

// An exception reaches the page as the worker's error event.
addEventListener("message", ({data}: MessageEvent<{source: string}>) => {
  postMessage(splitMarkdownBlocks(data.source));
});
