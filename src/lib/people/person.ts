import * as z from "zod/mini";
import {memberSchema} from "#shared/service/records.ts";

/** Someone outside the context of a project, so without a role. */
export const personSchema = z.omit(memberSchema, {role: true});
export type Person = Readonly<z.infer<typeof personSchema>>;
