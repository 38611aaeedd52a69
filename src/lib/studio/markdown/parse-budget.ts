import type {Construct, Extension} from "micromark-util-types";

/** About a third of a second of parsing. A long, ordinary reply uses a small fraction of it. */
const MAX_STEPS = 20_000_000;
/** Resolving an event inside a span costs this many steps of searching. */
const SPAN_EVENT_STEPS = 20;

/** A line that opens over a hundred quotes or lists. Each level scans the rest of the line again. */
const DEEP_CONTAINERS = /^(?:[ \t]*(?:>|(?:[-*+]|\d{1,9}[.)])[ \t])){128}/m;

/**
 * The parser is quadratic on some input: 20,000 asterisks take most of a minute, and would freeze the window of
 * everyone who opens the session. This extension parses nothing. It counts the work that emphasis and links cause,
 * and throws when a text exceeds the budget. Call `start` before each parse.
 */
export function createParseBudget() {
  let steps = 0;

  function spend(amount: number): void {
    steps += amount;
    if (steps > MAX_STEPS) throw new RangeError("The markdown is too expensive to parse.");
  }

  /** A closing delimiter searches all earlier events of its paragraph for the opening one. */
  const delimiter: Construct = {
    tokenize(_effects, _ok, nok) {
      spend(this.events.length);
      return nok;
    },
  };

  const extension: Extension = {
    text: Object.fromEntries([..."*_~]"].map(character => [character.charCodeAt(0), delimiter])),
    insideSpan: {
      null: [
        {
          resolveAll(events) {
            spend(events.length * SPAN_EVENT_STEPS);
            return events;
          },
        },
      ],
    },
  };

  return {
    extension,
    start(text: string): void {
      steps = 0;
      if (DEEP_CONTAINERS.test(text)) spend(Number.POSITIVE_INFINITY);
    },
  };
}
