import type {ListedPage} from "./knowledge-client.ts";

const DEEPEST_LEVEL = 16;

/** The page list by id, in the service's order. */
export type PageIndex = ReadonlyMap<string, ListedPage>;

type PageNode = Pick<ListedPage, "id" | "parentId">;

export interface TreeRow {
  readonly page: ListedPage;
  /** 0 at the root. */
  readonly level: number;
  readonly hasChildren: boolean;
}

export const indexPages = (pages: readonly ListedPage[]): PageIndex =>
  new Map(pages.map(page => [page.id, page]));

/** Nearest first. Stops at a parent that is missing or closes a cycle. */
function* ancestorsOf(page: PageNode, pages: PageIndex): Generator<ListedPage> {
  const seen = new Set([page.id]);
  const parentOf = ({parentId}: PageNode) => (parentId === null ? undefined : pages.get(parentId));
  for (let parent = parentOf(page); parent && !seen.has(parent.id); parent = parentOf(parent)) {
    seen.add(parent.id);
    yield parent;
  }
}

/** The titles of the page's ancestors, topmost first; "" at the root. */
export const pagePathLabel = (page: PageNode, pages: PageIndex): string =>
  Array.from(ancestorsOf(page, pages), ({title}) => title)
    .reverse()
    .join(" / ");

export const expandAncestors = (
  page: PageNode,
  pages: PageIndex,
  expanded: ReadonlySet<string>,
): ReadonlySet<string> => new Set([...expanded, ...Array.from(ancestorsOf(page, pages), ({id}) => id)]);

/** Such a page cannot become the draft's parent. */
export const isDraftOrDescendant = (page: PageNode, draftId: string, pages: PageIndex): boolean =>
  [page, ...ancestorsOf(page, pages)].some(({id}) => id === draftId);

/** The rows of the tree, depth first. An archived page is kept when a page below it is shown. */
export function visibleTreePages(
  pages: PageIndex,
  showArchived: boolean,
  expanded: ReadonlySet<string>,
): readonly TreeRow[] {
  const shown = new Set<ListedPage>();
  for (const page of pages.values()) {
    if (page.archived && !showArchived) continue;
    shown.add(page);
    for (const ancestor of ancestorsOf(page, pages)) {
      if (shown.has(ancestor)) break;
      shown.add(ancestor);
    }
  }
  const childrenOf = Map.groupBy(
    [...pages.values()].filter(page => shown.has(page)),
    ({parentId}) => (parentId !== null && pages.has(parentId) ? parentId : null),
  );

  const rowsUnder = (parentId: string | null, level: number): TreeRow[] =>
    (childrenOf.get(parentId) ?? []).flatMap(page => [
      {page, level, hasChildren: childrenOf.has(page.id)},
      ...(expanded.has(page.id) && level < DEEPEST_LEVEL ? rowsUnder(page.id, level + 1) : []),
    ]);
  return rowsUnder(null, 0);
}
