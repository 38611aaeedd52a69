import * as z from "zod/mini";
import {
  filteredList,
  lenient,
  lenientNumber,
  lenientString,
  nonEmptyString,
  stringOrEmpty,
} from "../lenient.ts";

const modelFields = z.object({
  id: nonEmptyString,
  /** May start with "<Provider>: ". */
  name: stringOrEmpty,
  provider: lenientString,
  /** The canonical id, which harnesses are matched against. */
  slug: lenientString,
  aliases: lenient(filteredList(z.string())),
  /** "agent" can edit project files, "chat" has no tools, "unsupported" cannot be used. */
  capability: lenient(z.enum(["agent", "chat", "unsupported"])),
  supportsTools: lenient(z.boolean()),
  contextLength: lenientNumber,
  /** When set, the model is listed but cannot be chosen. */
  disabledReason: lenientString,
});

export const modelInfoSchema = z.pipe(
  modelFields,
  z.transform(model => ({...model, name: model.name || model.id})),
);
export type ModelInfo = Readonly<z.infer<typeof modelInfoSchema>>;
