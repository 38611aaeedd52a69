export interface HighlightedMatchProps {
  readonly text: string;
  readonly query: string;
}

/** The position of the trimmed query in the text, ignoring case, or -1. An empty query matches at 0. */
export const indexOfQuery = (text: string, query: string): number =>
  text.toLocaleLowerCase().indexOf(query.trim().toLocaleLowerCase());

/** Marks the first occurrence of the query. */
export function HighlightedMatch({text, query}: HighlightedMatchProps) {
  const start = indexOfQuery(text, query);
  const end = start + query.trim().length;
  if (start < 0 || end === start) return text;
  return (
    <>
      {text.slice(0, start)}
      <mark>{text.slice(start, end)}</mark>
      {text.slice(end)}
    </>
  );
}
