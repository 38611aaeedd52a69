/** A colour variant of a creature or plant: body, fins or leaves, and markings. */
export type Hue = {body: string; fin: string; mark: string};

export const HUES = {
  brown: {body: "#c98a4b", fin: "#e3b27a", mark: "#7c4523"},
  orange: {body: "#ff8f2e", fin: "#ffb55e", mark: "#d9480f"},
  purple: {body: "#a873ea", fin: "#d0aaff", mark: "#643188"},
  red: {body: "#f2504b", fin: "#ff8f85", mark: "#a3162f"},
  teal: {body: "#2fc4b2", fin: "#8aeadb", mark: "#0f7480"},
  white: {body: "#fffaf0", fin: "#ffe6dc", mark: "#ff9d87"},
  yellow: {body: "#ffd930", fin: "#fff08f", mark: "#f08c00"},
} as const satisfies Record<string, Hue>;

/** Draws each colour variant of a kind, keyed by name, such as "red-tulip". */
export function hueFamily(kind: string, draw: (hue: Hue) => string, hues: readonly (keyof typeof HUES)[]) {
  return Object.fromEntries(hues.map(hue => [`${hue}-${kind}`, draw(HUES[hue])]));
}
