export const MAX_NAME_LENGTH = 100;

/** The characters that GitHub allows in owner and repository names. */
export const NAME_PATTERN = new RegExp(`^[A-Za-z0-9_.-]{1,${MAX_NAME_LENGTH}}$`);

export interface RepositoryName {
  readonly owner: string;
  readonly name: string;
}

/** Whether text is an owner or repository name that is safe as a URL path segment. */
export const isRepositorySegment = (text: string) => NAME_PATTERN.test(text) && text !== "." && text !== "..";

/** GitHub ignores case in names. */
export const isSameName = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

export const isSameRepository = (a: RepositoryName, b: RepositoryName) =>
  isSameName(a.owner, b.owner) && isSameName(a.name, b.name);
