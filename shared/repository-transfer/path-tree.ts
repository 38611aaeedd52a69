/** A radix tree node: a run of path segments at which no other path forks or ends. */
export interface Branch<Value> {
  /** Any path through this node. The node covers its segments from `start` to `end`. */
  readonly path: string;
  start: number;
  readonly end: number;
  above: Branch<Value> | undefined;
  below: Map<string, Branch<Value>> | undefined;
  /** The value stored for the path that ends at this node. */
  value: Value | undefined;
}

/** A folder or file in the tree: the segment of `branch.path` that ends at `end`. */
export interface Place<Value> {
  readonly branch: Branch<Value>;
  readonly end: number;
}

export interface PathTree<Value> {
  readonly root: Place<Value>;
  /** Returns the child for a segment, if any path contains it. */
  down(place: Place<Value>, part: string): Place<Value> | undefined;
  up(place: Place<Value>): Place<Value> | undefined;
  /**
   * Inserts a path, splitting a node if needed so that one ends there. `onKnown` is called for each existing position
   * on the way, with its segment. Invalidates positions obtained earlier.
   */
  add(path: string, onKnown?: (place: Place<Value>, part: string, isLast: boolean) => void): Branch<Value>;
}

/**
 * Creates a radix tree of paths whose segments are compared by `key`. Each path adds at most two nodes however deep it
 * is, so memory stays proportional to the input.
 */
export function createPathTree<Value>(key: (part: string) => string): PathTree<Value> {
  const attach = (branch: Branch<Value>, above: Branch<Value>) => {
    branch.above = above;
    above.below ??= new Map();
    above.below.set(key(partAt(branch.path, branch.start)), branch);
  };
  const top: Branch<Value> = {
    path: "",
    start: 0,
    end: 0,
    above: undefined,
    below: undefined,
    value: undefined,
  };
  const down = ({branch, end}: Place<Value>, part: string): Place<Value> | undefined => {
    if (end === branch.end) {
      const next = branch.below?.get(key(part));
      return next && {branch: next, end: partEnd(next.path, next.start)};
    }
    const name = partAt(branch.path, end + 1);
    return name === part || key(name) === key(part) ? {branch, end: end + 1 + name.length} : undefined;
  };
  const divide = ({branch, end}: Place<Value>): Branch<Value> => {
    if (end === branch.end || branch.above === undefined) return branch;
    const front = {...branch, end, below: undefined, value: undefined};
    attach(front, branch.above);
    branch.start = end + 1;
    attach(branch, front);
    return front;
  };
  const root = {branch: top, end: 0};
  return {
    root,
    down,
    up({branch, end}) {
      const slash = branch.path.lastIndexOf("/", end - 1);
      if (slash >= branch.start) return {branch, end: slash};
      return branch.above && {branch: branch.above, end: branch.above.end};
    },
    add(path, onKnown) {
      let place: Place<Value> = root;
      let start = 0;
      while (start <= path.length) {
        const part = partAt(path, start);
        const next = down(place, part);
        if (next === undefined) break;
        place = next;
        start += part.length + 1;
        onKnown?.(place, part, start > path.length);
      }
      const last = divide(place);
      if (start > path.length) return last;
      const leaf = {path, start, end: path.length, above: last, below: undefined, value: undefined};
      attach(leaf, last);
      return leaf;
    },
  };
}

export function partAt(path: string, start: number): string {
  return path.slice(start, partEnd(path, start));
}

function partEnd(path: string, start: number): number {
  const slash = path.indexOf("/", start);
  return slash === -1 ? path.length : slash;
}

/** Returns the segment at a position, in its original spelling. */
export function nameOf({branch, end}: Place<unknown>): string {
  return branch.path.slice(branch.path.lastIndexOf("/", end - 1) + 1, end);
}

export function valueAt<Value>({branch, end}: Place<Value>): Value | undefined {
  return end === branch.end ? branch.value : undefined;
}
