import type {KnowledgePage} from "../knowledge-client.ts";

/** A first revision at the root, titled with its id. */
export const testPage = (id: string, fields: Partial<KnowledgePage> = {}): KnowledgePage => ({
  id,
  title: id,
  body: "",
  parentId: null,
  archived: false,
  revision: 1,
  updatedAt: "2026-03-05T10:00:00Z",
  author: {name: "Ada", kind: "person"},
  summary: "Created page",
  ...fields,
});
