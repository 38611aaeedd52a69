/*
 * Parses an account's profile, in which `id` is the one field that can reject the record, and
 * pairs the user with a session token.
 */
import * as z from "zod/mini";
import {booleanOrFalse, id, lenient, nonEmptyString, stringOrEmpty} from "../lenient.ts";

/**
 * An empty `image` reads as undefined, while null stays null.
 */
export const accountUserSchema = z.object({
  id,
  /** Blank until the profile is set up. */
  name: stringOrEmpty,
  email: stringOrEmpty,
  emailVerified: booleanOrFalse,
  image: lenient(z.nullable(nonEmptyString)),
});
export type AccountUser = Readonly<z.infer<typeof accountUserSchema>>;

export interface AccountSession {
  readonly user: AccountUser;
  readonly token: string;
}
