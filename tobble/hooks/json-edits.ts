/**
 * Edits valid JSON as text, so that everything else in it stays exactly as it was written: formatting, the spelling of
 * numbers, duplicate keys.
 */

interface JsonNode {
  /** The member's name, if the parent is an object. */
  readonly name: string | undefined;
  /** The start of the member or element, and of its value. */
  readonly start: number;
  readonly valueStart: number;
  end: number;
  readonly items: JsonNode[];
}

const TOKEN = /"[^"\\]*(?:\\.[^"\\]*)*"|[[\]{},:]|[^\s[\]{},:"]+/g;

/** Appends to the array at `path`. Creates the array, and the objects around it, if they are missing. */
export function appendToArray(text: string, path: readonly string[], value: unknown): string {
  const nodes = nodesAlong(text, path);
  const [container] = nodes.slice(-1);
  if (!container) return text;
  const [name, ...inner] = path.slice(nodes.length - 1);
  if (name === undefined) return insertItem(text, container, "", value);
  const nested = inner.reduceRight<unknown>((item, key) => ({[key]: item}), [value]);
  return insertItem(text, container, `${JSON.stringify(name)}: `, nested);
}

/** Removes the value at `path`, and the objects and arrays that it leaves empty, except for the outermost one. */
export function removeItem(text: string, path: readonly (string | number)[]): string {
  const nodes = nodesAlong(text, path);
  while (nodes.length > 2 && nodes.at(-2)?.items.length === 1) nodes.pop();
  const [parent, item] = nodes.slice(-2);
  if (!parent || !item) return text;
  const index = parent.items.indexOf(item);
  const previous = parent.items[index - 1];
  const next = parent.items[index + 1];
  if (previous) return text.slice(0, previous.end) + text.slice(item.end);
  if (next) return text.slice(0, item.start) + text.slice(next.start);
  return text.slice(0, parent.valueStart + 1) + text.slice(parent.end - 1);
}

/** Inserts a last item, laid out like the one before it. */
function insertItem(text: string, container: JsonNode, name: string, value: unknown): string {
  const lineBreak = text.includes("\r\n") ? "\r\n" : "\n";
  const unit = /\n([ \t]+)/.exec(text)?.[1] ?? "  ";
  const line = text.slice(text.lastIndexOf("\n", container.valueStart) + 1);
  const outer = `${lineBreak}${/^[ \t]*/.exec(line)?.[0]}`;

  const last = container.items.at(-1);
  const before = text.slice(0, last?.start);
  const space = last ? before.slice(before.trimEnd().length) : `${outer}${unit}`;
  const indent = `${lineBreak}${space.slice(space.lastIndexOf("\n") + 1)}`;
  const written = space.includes("\n")
    ? JSON.stringify(value, null, unit).replaceAll("\n", indent)
    : JSON.stringify(value);
  const item = `${space}${name}${written}`;
  return last
    ? `${text.slice(0, last.end)},${item}${text.slice(last.end)}`
    : `${text.slice(0, container.valueStart + 1)}${item}${outer}${text.slice(container.end - 1)}`;
}

/** The nodes from the root to the last part of the path that exists. */
function nodesAlong(text: string, path: readonly (string | number)[]): JsonNode[] {
  const nodes = parseNodes(text);
  for (const key of path) {
    const items = nodes.at(-1)?.items ?? [];
    // Of duplicate names, the last one counts.
    const node = typeof key === "number" ? items[key] : items.findLast(({name}) => name === key);
    if (!node) break;
    nodes.push(node);
  }
  return nodes;
}

/** Returns the top-level values, which for valid JSON is one. */
function parseNodes(text: string): JsonNode[] {
  const top: JsonNode[] = [];
  const open: JsonNode[] = [];
  let name: JsonNode | undefined;
  for (const {0: token, index} of text.matchAll(TOKEN)) {
    const items = open.at(-1)?.items ?? top;
    const end = index + token.length;
    if (token === ":") name = items.pop();
    else if (token === "]" || token === "}") Object.assign(open.pop() ?? {}, {end});
    else if (token !== ",") {
      const node: JsonNode = {
        name: name && JSON.parse(text.slice(name.start, name.end)),
        start: name?.start ?? index,
        valueStart: index,
        end,
        items: [],
      };
      name = undefined;
      items.push(node);
      if (token === "[" || token === "{") open.push(node);
    }
  }
  return top;
}
