export const normalizeLineEndings = (text: string): string => text.replace(/\r\n?/g, "\n");

export const lineEndingsIn = (text: string): readonly string[] => text.match(/\r\n?|\n/g) ?? [];

/** The most frequent ending, which new lines take; LF without any. */
export function prevailingLineEnding(endings: Iterable<string>): string {
  const counts = new Map<string, number>();
  for (const ending of endings) if (ending) counts.set(ending, (counts.get(ending) ?? 0) + 1);
  const mostFrequent = Math.max(...counts.values());
  return [...counts].find(([, count]) => count === mostFrequent)?.[0] ?? "\n";
}
