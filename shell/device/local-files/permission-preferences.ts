import {randomBytes} from "node:crypto";
import * as z from "zod/mini";
import {isSha256} from "#shared/bytes/digests.ts";
import {replacePrivateFileSync} from "#shell/files/private-files.ts";
import {readSaved} from "#shell/files/saved-settings.ts";

const MAX_HASHES = 4096;
const MAX_FILE_BYTES = 512 * 1024;

const preferencesSchema = z.strictObject({
  version: z.literal(1),
  allowed: z.array(z.string().check(z.refine(isSha256))).check(z.maxLength(MAX_HASHES)),
});
type LocalFilePreferencesFile = z.infer<typeof preferencesSchema>;

/** With an invalid file every session starts off, and the next save replaces it. */
const load = (file: string) =>
  preferencesSchema.safeParse(readSaved(file, MAX_FILE_BYTES)).data?.allowed ?? [];

/** The consent hashes of the sessions that the user has allowed, oldest first. */
export function permissionPreferences(file: string) {
  const hashes = new Set(load(file));

  return {
    has: (hash: string) => hashes.has(hash),

    /** Changes memory only. */
    forget: (hash: string) => void hashes.delete(hash),

    /** If saving fails, the change stays in memory. Synchronous, so that saves cannot overtake each other. */
    set(hash: string, allowed: boolean): void {
      if (allowed) hashes.add(hash);
      else hashes.delete(hash);
      // A session whose hash is dropped is off, which is the safe side.
      const [oldest] = hashes;
      if (oldest && hashes.size > MAX_HASHES) hashes.delete(oldest);
      const contents: LocalFilePreferencesFile = {version: 1, allowed: [...hashes]};
      try {
        replacePrivateFileSync(file, JSON.stringify(contents), {
          temporaryPath: `${file}.${randomBytes(8).toString("hex")}.tmp`,
        });
      } catch (cause) {
        throw new Error("Could not save local file preferences.", {cause});
      }
    },
  };
}
