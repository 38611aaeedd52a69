import {Fragment, type ReactNode} from "react";
import type {ToolCall} from "#shared/service/records.ts";
import {splitLongWords} from "#src/lib/text/split-long-words.ts";
import "./activity.css";
import "./tool-output.css";

/** The details of an expanded tool call or sub-agent. */
export function DetailsPanel({id, children}: {id: string; children: ReactNode}) {
  return (
    <div id={id} className="details-panel">
      {children}
    </div>
  );
}

export interface OutputBlockProps {
  readonly label: string;
  readonly caption?: string;
  readonly role?: "group" | "region";
  readonly children: string;
}

/** Preformatted text. It is focusable so that it can be scrolled by keyboard. */
export function OutputBlock({label, caption, role = "group", children}: OutputBlockProps) {
  return (
    <div className="output-block">
      {caption && <p className="details-caption">{caption}</p>}
      {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles support a label */}
      <pre role={role} aria-label={label} tabIndex={0}>
        {splitLongWords(children).map((part, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the parts are only text
          <Fragment key={index}>
            {index > 0 && <wbr />}
            {part}
          </Fragment>
        ))}
      </pre>
    </div>
  );
}

/** Shows `placeholder` when the call has no output. */
export function ToolOutput({tool, placeholder}: {tool: ToolCall; placeholder?: string | undefined}) {
  return (
    <>
      {tool.stderr && (
        <OutputBlock label="Standard error" caption="Standard error">
          {tool.stderr}
        </OutputBlock>
      )}
      {tool.output ? (
        <OutputBlock label={tool.title} role="region">
          {tool.output}
        </OutputBlock>
      ) : (
        placeholder && <p>{placeholder}</p>
      )}
    </>
  );
}

export function ExitStatus({tool: {exitCode, signal}}: {tool: ToolCall}) {
  const parts = [exitCode !== undefined && `Exit code ${exitCode}`, signal && `Signal ${signal}`].filter(
    Boolean,
  );
  return parts.length > 0 && <p>{parts.join(" ")}</p>;
}
