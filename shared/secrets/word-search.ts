export interface WordHit {
  /** Index into the word list. */
  readonly word: number;
  /** Exclusive end offset in the text. */
  readonly end: number;
}

export interface WordScan {
  next(): WordHit | undefined;
  /** Resumes the scan at `index`, discarding any partial match. Never goes back, so that every scan ends. */
  skipTo(index: number): void;
}

const ASCII = 128;
const NONE = -1;

/**
 * Case-insensitive Aho-Corasick search: one pass over the text, however many words there are. Words must be lower-case
 * ASCII. If several end at the same offset, the longest is reported.
 */
export function createWordSearch(words: readonly string[]): (text: string) => WordScan {
  const {transitions, found} = buildAutomaton(words);
  return text => {
    let position = 0;
    let savedState = 0;
    return {
      next() {
        // Hot loop: locals are faster than the captured variables.
        let state = savedState;
        for (let index = position; index < text.length; index++) {
          const code = text.charCodeAt(index);
          state = code < ASCII ? (transitions[state + code] ?? 0) : 0;
          if (state >= 0) continue;
          savedState = -state;
          position = index + 1;
          return {word: found[savedState / ASCII] ?? NONE, end: position};
        }
        position = text.length;
      },
      skipTo(index) {
        position = Math.max(position, index);
        savedState = 0;
      },
    };
  };
}

/**
 * Builds the automaton as a DFA. `found` maps a state to the word that ends there. `transitions` maps a state's row
 * offset plus a character code to the next state's row offset, negated if that state completes a word.
 */
function buildAutomaton(words: readonly string[]) {
  const states = 1 + words.reduce((sum, word) => sum + word.length, 0);
  const next = new Int32Array(states * ASCII);
  const found = new Int16Array(states).fill(NONE);
  let last = 0;
  for (const [id, word] of words.entries()) {
    let state = 0;
    for (const character of word) {
      const step = state * ASCII + character.charCodeAt(0);
      next[step] ||= ++last;
      state = next[step] ?? 0;
    }
    found[state] = id;
  }

  // Compute failure links breadth-first and fold them into the table.
  const failure = new Int32Array(states);
  const queue = [0];
  for (const state of queue)
    for (let code = 0; code < ASCII; code++) {
      const step = state * ASCII + code;
      const child = next[step] ?? 0;
      const fallback = state === 0 ? 0 : (next[(failure[state] ?? 0) * ASCII + code] ?? 0);
      if (child === 0) next[step] = fallback;
      else {
        failure[child] = fallback;
        if (found[child] === NONE) found[child] = found[fallback] ?? NONE;
        queue.push(child);
      }
    }

  const transitions = next.map((state, step) => {
    const isCapital = step % ASCII >= 0x41 && step % ASCII <= 0x5a;
    const target = isCapital ? (next[step + 0x20] ?? 0) : state;
    return found[target] === NONE ? target * ASCII : -target * ASCII;
  });
  return {transitions, found};
}
