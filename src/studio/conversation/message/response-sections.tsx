import {ChevronRight} from "lucide-react";
import {useId, useState} from "react";
import {StreamingMarkdown} from "#src/kit/markdown/streaming-markdown.tsx";
import type {ResponseSection} from "#src/lib/studio/transcript/response-sections.ts";

interface ResponseSectionsProps {
  readonly blocks: readonly ResponseSection[];
  readonly streaming: boolean;
  readonly collapsible: boolean;
}

/** A reply's text. Only the last section of a finished reply is shown at first, unless the user watched it stream. */
export function ResponseSections({blocks, streaming, collapsible}: ResponseSectionsProps) {
  const idPrefix = useId();
  const [expanded, setExpanded] = useState(false);
  // Any section that was on screen unfolded stays, also when the run was only finishing.
  const [wasLive, setWasLive] = useState(false);
  if ((streaming || !collapsible) && !wasLive) setWasLive(true);

  const idOf = ({start}: ResponseSection) => `${idPrefix}-${start}`;
  const earlier = blocks.slice(0, -1);
  const canCollapse = !wasLive && earlier.length > 0;
  return (
    <>
      {canCollapse && (
        <button
          type="button"
          className="response-sections-toggle"
          aria-expanded={expanded}
          aria-controls={earlier.map(idOf).join(" ")}
          onClick={() => setExpanded(!expanded)}
        >
          <ChevronRight size={14} aria-hidden="true" />
          Earlier response sections ({earlier.length})
        </button>
      )}
      {blocks.map((block, index) => {
        const isLast = index === earlier.length;
        const hidden = canCollapse && !expanded && !isLast;
        return (
          <section
            key={block.start}
            id={idOf(block)}
            className="assistant-text-block"
            aria-label={`Assistant message ${index + 1}`}
            hidden={hidden}
          >
            {!hidden && <StreamingMarkdown streaming={streaming && isLast}>{block.text}</StreamingMarkdown>}
          </section>
        );
      })}
    </>
  );
}
