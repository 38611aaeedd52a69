import * as z from "zod/mini";
import {lenient, nonEmptyString, stringOrEmpty, withFallback} from "../lenient.ts";

export const accountUserSchema = z.object({
  id: nonEmptyString,
  /** Blank until the profile is set up. */
  name: stringOrEmpty,
  email: stringOrEmpty,
  emailVerified: withFallback(z.boolean(), false),
  image: lenient(z.nullable(nonEmptyString)),
});
export type AccountUser = Readonly<z.infer<typeof accountUserSchema>>;

export interface AccountSession {
  readonly user: AccountUser;
  readonly token: string;
}
