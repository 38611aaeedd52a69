import {useState} from "react";
import {useTimeout} from "#src/lib/state/use-timeout.ts";
import {growIn} from "#src/lib/studio/transcript/entering-marks.ts";
import "./typing-indicator.css";

const TYPING_FADE_MS = 150;

function typingText([first, second]: readonly string[]): string {
  if (first === undefined) return "";
  return second === undefined ? `${first} is typing…` : `${first} and ${second} are typing…`;
}

/** Names up to two people who are typing, and fades out after the last one stops. */
export function TypingIndicator({names}: {readonly names: readonly string[]}) {
  const text = typingText(names);
  const [shown, setShown] = useState(text);
  if (text && text !== shown) setShown(text);

  useTimeout(shown && !text, TYPING_FADE_MS, () => setShown(""));

  if (!shown) return null;
  return (
    <p ref={growIn} className="typing-status" data-leaving={text ? undefined : ""}>
      {shown}
    </p>
  );
}
