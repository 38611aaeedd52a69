/** A stretch of a tree of paths in which no other path begins or ends. */
export interface Branch<Value> {
  /** Some path that runs through here. The branch covers its parts from `start` to `end`. */
  readonly path: string;
  start: number;
  readonly end: number;
  above: Branch<Value> | undefined;
  below: Map<string, Branch<Value>> | undefined;
  /** What was put at the path that ends with this branch. */
  value: Value | undefined;
}

/** One folder or file of the tree: the part of `branch.path` that ends at `end`. */
export interface Place<Value> {
  readonly branch: Branch<Value>;
  readonly end: number;
}

export interface PathTree<Value> {
  readonly root: Place<Value>;
  /** The place that a part leads to, if some path runs there. */
  down(place: Place<Value>, part: string): Place<Value> | undefined;
  up(place: Place<Value>): Place<Value> | undefined;
  /**
   * Makes a branch end where `path` ends, for a value of its own. `onKnown` hears of each place on the way that stands
   * already, with the part that led there. Places taken before are no longer good.
   */
  add(path: string, onKnown?: (place: Place<Value>, part: string, isLast: boolean) => void): Branch<Value>;
}

/**
 * Paths whose parts count as equal when `key` says so. However deep they are, the tree holds at most two branches for
 * each: a hostile list of paths takes no more memory than its own text.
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

/** The place's own name, as it was written. */
export function nameOf({branch, end}: Place<unknown>): string {
  return branch.path.slice(branch.path.lastIndexOf("/", end - 1) + 1, end);
}

export function valueAt<Value>({branch, end}: Place<Value>): Value | undefined {
  return end === branch.end ? branch.value : undefined;
}
