import {hash} from "node:crypto";
import {z} from "zod";
import {HttpError} from "../http/router.ts";

export interface IntegrationPackage {
  readonly digest: string;
  readonly name: string;
  readonly description: string;
  readonly kind: "skill" | "mcp";
  readonly source: {
    readonly kind: string;
    readonly uri?: string;
    readonly path?: string;
    readonly revision?: string;
  };
  readonly files: readonly {readonly path: string; readonly bytes: number}[];
  readonly mcp?: unknown;
}

export interface IntegrationPreview {
  readonly package: IntegrationPackage;
  readonly skillText?: string;
}

export const skillSourceSchema = z.strictObject({
  repository: z.string(),
  revision: z.string(),
  path: z.string(),
});

export const connectionDraftSchema = z.strictObject({
  name: z.string().max(64),
  description: z.string().max(1024),
  definition: z.unknown(),
});

const definitionSchema = z.discriminatedUnion("transport", [
  z.strictObject({
    transport: z.literal("http"),
    url: z.url({protocol: /^https$/}),
    headers: z.record(z.string(), z.string()).optional(),
  }),
  z.strictObject({transport: z.literal("stdio"), command: z.string().min(1), args: z.array(z.string())}),
]);

const withDigest = (contents: Omit<IntegrationPackage, "digest">): IntegrationPackage => ({
  digest: `sha256:${hash("sha256", JSON.stringify(contents))}`,
  ...contents,
});

/** Nothing is downloaded: any well-formed source yields a generated skill named after its directory. */
export function packageSkill({
  repository,
  revision,
  path,
}: z.infer<typeof skillSourceSchema>): IntegrationPreview {
  const repositoryName = /^https:\/\/github\.com\/[\w.-]+\/([\w.-]+)$/.exec(repository)?.[1];
  if (!repositoryName) throw new HttpError(422, "Enter the address of a public GitHub repository.");
  if (!/^[0-9a-f]{40}$/.test(revision))
    throw new HttpError(422, "Pin the skill to a full 40-character commit.");
  if (path.startsWith("/") || path.split("/").includes(".."))
    throw new HttpError(422, "Choose a directory inside the repository.");
  const name = path.split("/").at(-1) || repositoryName;
  const description = `Guides an agent through ${name.replaceAll("-", " ")}.`;
  const skillText = `---\nname: ${name}\ndescription: ${description}\n---\n\nRead the project first, then work in small steps.\n`;
  const source = {kind: "github", uri: repository, path, revision};
  const files = [{path: "SKILL.md", bytes: Buffer.byteLength(skillText)}];
  return {package: withDigest({name, description, kind: "skill", source, files}), skillText};
}

export function packageConnection(draft: z.infer<typeof connectionDraftSchema>): IntegrationPreview {
  const {name, description, definition} = draft;
  if (!/^[a-z0-9][a-z0-9-]*$/.test(name))
    throw new HttpError(422, "Name the connection with lower-case letters, digits and hyphens.");
  if (!definitionSchema.safeParse(definition).success)
    throw new HttpError(422, "Use an HTTPS address, or a command with its arguments.");
  return {
    package: withDigest({
      name,
      description,
      kind: "mcp",
      source: {kind: "inline"},
      files: [],
      mcp: definition,
    }),
  };
}
