import type {CSSProperties} from "react";

export interface CodeSampleProps {
  readonly label: string;
  readonly variable: string;
  readonly style: CSSProperties;
}

/** A highlighted line of code that previews editor preferences. */
export function CodeSample({label, variable, style}: CodeSampleProps) {
  return (
    <figure className="settings-well code-sample" aria-label={label} style={style}>
      <b>const</b> {variable} = <i>'make it yours'</i>
      {";"}
    </figure>
  );
}
