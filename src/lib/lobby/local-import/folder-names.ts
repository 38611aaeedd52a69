import {PROJECT_NAME_MAX_LENGTH} from "#src/lib/app/projects/recent-projects.ts";
import {takeCodeUnits} from "#src/lib/text/text-limits.ts";

const MAX_REPOSITORY_NAME_LENGTH = 100;

/** The last component of a POSIX or Windows path. */
export const folderName = (path: string): string => path.split(/[/\\]/).findLast(Boolean) ?? "";

export function importedProjectName(
  checkout: {readonly path: string},
  project?: {readonly name: string},
): string {
  const name = folderName(checkout.path).trim() || project?.name.trim() || "Imported project";
  return takeCodeUnits(name, PROJECT_NAME_MAX_LENGTH);
}

/** A name that GitHub accepts for a repository made from this folder. */
export function privateRepositoryName(path: string): string {
  const name = folderName(path)
    .replace(/[^\w.-]+/g, "-")
    .replace(/^[-.]+|[-.]+$/g, "");
  return name.slice(0, MAX_REPOSITORY_NAME_LENGTH) || "project";
}
