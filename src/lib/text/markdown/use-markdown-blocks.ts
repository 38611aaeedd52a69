import {useEffect, useEffectEvent, useRef, useState} from "react";
import {useLatest} from "#src/lib/state/use-latest.ts";
import {extendsText, type ParsedMarkdown, parseMarkdown} from "./incremental-parse.ts";
import type {MarkdownBlock} from "./markdown-blocks.ts";
import {cancelMarkdownParse, MARKDOWN_WORKER_MIN_CHARS, queueMarkdownParse} from "./markdown-worker-queue.ts";

/**
 * Parses a text that may grow. A new text is parsed synchronously; while a long one grows, the worker parses it and
 * the last finished result is returned.
 */
export function useMarkdownBlocks(text: string): readonly MarkdownBlock[] {
  const owner = useRef(null);
  const latestText = useLatest(text);
  const [base, setBase] = useState(() => parseMarkdown(text));
  const [fromWorker, setFromWorker] = useState<ParsedMarkdown>();
  const [workerFailed, setWorkerFailed] = useState(false);

  const usesWorker = !workerFailed && text.length >= MARKDOWN_WORKER_MIN_CHARS;
  const isWorkerResultCurrent =
    fromWorker && extendsText(fromWorker.source, base.source) && extendsText(text, fromWorker.source);
  const shown = isWorkerResultCurrent ? fromWorker : base;
  if (text !== base.source && !(usesWorker && extendsText(text, base.source)))
    setBase(parseMarkdown(text, shown));

  const parseInWorker = useEffectEvent((source: string) => {
    if (source === shown.source) return;
    queueMarkdownParse({
      owner,
      source,
      previous: shown,
      receive(result) {
        if (!result) setWorkerFailed(true);
        else if (extendsText(latestText.current, result.source)) setFromWorker(result);
      },
    });
  });
  useEffect(() => {
    if (usesWorker) parseInWorker(text);
  }, [usesWorker, text]);
  useEffect(() => () => cancelMarkdownParse(owner), []);

  return shown.blocks;
}
