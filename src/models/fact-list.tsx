import "./fact-list.css";

export type Fact = readonly [term: string, value: string];

/** Terms and their values in two columns. `figures` aligns the values to the right. */
export function FactList({facts, figures = false}: {facts: readonly Fact[]; figures?: boolean}) {
  if (facts.length === 0) return null;
  return (
    <dl className={figures ? "fact-list figures" : "fact-list"}>
      {facts.map(([term, value]) => (
        <div key={term}>
          <dt>{term}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
