/** Quotes text as one word of a POSIX shell command. */
export const shellQuote = (word: string) => `'${word.replaceAll("'", "'\\''")}'`;
