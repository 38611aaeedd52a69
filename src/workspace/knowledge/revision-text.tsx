import type {KnowledgePage} from "#src/lib/workspace/knowledge/knowledge-client.ts";

/** A saved revision as plain text, so that it can be compared with the draft and copied into it. */
export function RevisionText({revision}: {revision: KnowledgePage}) {
  return (
    <div className="revision-text">
      <h3>{revision.title}</h3>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it */}
      <pre tabIndex={0}>{revision.body}</pre>
    </div>
  );
}
