export interface WordHit {
  /** The word's place in the list. */
  readonly word: number;
  /** One after its last character. */
  readonly end: number;
}

export interface WordScan {
  next(): WordHit | undefined;
  /** Goes on behind a part of the text that needs no look. */
  skipTo(index: number): void;
}

const ASCII = 128;
const NONE = -1;

/**
 * Looks for many words at once, in letters of either case. A text is gone through once, however many words there are;
 * with a pattern for each it would be gone through as often. Words are ASCII in lower case. Where several end at one
 * place, the longest is found.
 */
export function createWordSearch(words: readonly string[]): (text: string) => WordScan {
  const {steps, found} = buildSteps(words);
  return text => {
    let reached = 0;
    let begun = 0;
    return {
      next() {
        // This runs for every character of every text, which is why it keeps to variables of its own.
        let state = begun;
        for (let index = reached; index < text.length; index++) {
          const code = text.charCodeAt(index);
          state = code < ASCII ? (steps[state + code] ?? 0) : 0;
          if (state >= 0) continue;
          begun = -state;
          reached = index + 1;
          return {word: found[begun / ASCII] ?? NONE, end: reached};
        }
        reached = text.length;
      },
      skipTo(index) {
        reached = index;
        begun = 0;
      },
    };
  };
}

/**
 * A state stands for the longest beginning of any word with which the text read so far ends. `found` has the word that
 * is whole there. `steps` has for every state and character where the next state's steps begin; below zero where a
 * word is found.
 */
function buildSteps(words: readonly string[]) {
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

  // Where a word does not go on, a shorter beginning of one may. Those of short texts are known first.
  const shorter = new Int32Array(states);
  const waiting = [0];
  for (const state of waiting)
    for (let code = 0; code < ASCII; code++) {
      const step = state * ASCII + code;
      const longer = next[step] ?? 0;
      const other = state === 0 ? 0 : (next[(shorter[state] ?? 0) * ASCII + code] ?? 0);
      if (longer === 0) next[step] = other;
      else {
        shorter[longer] = other;
        if (found[longer] === NONE) found[longer] = found[other] ?? NONE;
        waiting.push(longer);
      }
    }

  const steps = next.map((state, step) => {
    const isCapital = step % ASCII >= 0x41 && step % ASCII <= 0x5a;
    const reached = isCapital ? (next[step + 0x20] ?? 0) : state;
    return found[reached] === NONE ? reached * ASCII : -reached * ASCII;
  });
  return {steps, found};
}
