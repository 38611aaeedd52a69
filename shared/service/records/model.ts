import * as z from "zod/mini";
import {filteredList, lenient, lenientNumber, lenientString, nonEmptyString} from "../lenient.ts";

export const modelInfoSchema = z.object({
  id: nonEmptyString,
  /** May start with "<Provider>: ". */
  name: z.string(),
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
export type ModelInfo = Readonly<z.infer<typeof modelInfoSchema>>;
