import {readdir} from "node:fs/promises";
import {join} from "node:path";
import * as z from "zod/mini";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {isErrno} from "#shared/files/errno.ts";
import {currentHelperCommand} from "../brokers/git-credential-launcher.ts";
import {readOptionalJSON, readPrivateJSON, writePrivateJSON} from "../brokers/private-records.ts";
import {repositoryIdSchema} from "../relay.ts";
import {MAX_OUTPUT_BYTES} from "./git-runner.ts";

/** Fixes who creates what from which state of the project, and the one request id that is ever used for it. */
export const intentSchema = z.object({
  version: z.literal(1),
  actorId: z.string(),
  serverOrigin: z.string(),
  folder: z.string(),
  name: z.string(),
  fingerprint: z.string(),
  requestId: z.string().check(z.regex(/^[0-9a-f-]{36}$/)),
});
export type CreationIntent = z.infer<typeof intentSchema>;

const plainName = z.string().check(z.regex(/^[A-Za-z0-9_.-]+$/));

/** The repository that the service created. */
export const receiptSchema = z.object({
  id: repositoryIdSchema,
  owner: plainName,
  name: z.string(),
  private: z.literal(true),
  defaultBranch: plainName,
});
export type CreationReceipt = z.infer<typeof receiptSchema>;

export const defaultBranchOf = ({defaultBranch}: CreationReceipt) => `refs/heads/${defaultBranch}`;

/** What was added to the checkout's Git configuration. */
export const configurationSchema = z.object({
  version: z.literal(1),
  configFile: z.string(),
  origin: z.string(),
  url: z.string(),
  helperCommand: z.pipe(z.string(), z.transform(currentHelperCommand)),
});
export type ConfigurationRecord = z.infer<typeof configurationSchema>;

export interface PublishedRef {
  readonly name: string;
  readonly oid: string;
}

type JournalEntry =
  | {readonly phase: "create-request"; readonly requestId: string}
  | {
      readonly phase: "push-request" | "published";
      readonly repositoryId: number;
      readonly refs: readonly PublishedRef[];
    }
  | {readonly phase: "bootstrap"; readonly repositoryId: number; readonly gitDir: string}
  | {readonly phase: "complete"; readonly repositoryId: number};

/** An entry can list every published ref, which as JSON takes up to twice the size of Git's own listing. */
const MAX_JOURNAL_ENTRY_BYTES = 2 * MAX_OUTPUT_BYTES;

const journalEntrySchema = z.object({phase: z.string()});

export type CreationFolder = ReturnType<typeof creationFolderOf>;

/**
 * The durable state of one project folder's creation. Its records are written once and never removed; for a plain
 * folder it also holds the Git directory, and so the user's commits.
 */
export function creationFolderOf(controlRoot: string, folder: string) {
  const path = join(controlRoot, `creation-${sha256Hex(folder)}`);
  const journalFiles = async () => (await readdir(path)).filter(name => /^phase-\d+\.json$/.test(name));

  return {
    path,
    intentFile: join(path, "intent.json"),
    captureFile: join(path, "capture.json"),
    receiptFile: join(path, "repository.json"),
    configurationFile: join(path, "configuration.json"),
    gitDir: join(path, "git"),

    /** Appends to the write-ahead journal. The entry is on disk when this resolves. */
    async log(entry: JournalEntry): Promise<void> {
      for (let number = (await journalFiles()).length + 1; ; number++) {
        try {
          return await writePrivateJSON(join(path, `phase-${String(number).padStart(6, "0")}.json`), entry);
        } catch (error) {
          if (!isErrno(error, "EEXIST")) throw error;
        }
      }
    },

    async hasLogged(phase: JournalEntry["phase"]): Promise<boolean> {
      for (const name of await journalFiles()) {
        const entry = await readPrivateJSON(join(path, name), MAX_JOURNAL_ENTRY_BYTES);
        if (journalEntrySchema.parse(entry).phase === phase) return true;
      }
      return false;
    },
  };
}

/** Returns undefined for a record that is missing or does not match the schema. */
export async function readRecord<Value>(
  file: string,
  schema: z.ZodMiniType<Value>,
): Promise<Value | undefined> {
  return schema.safeParse(await readOptionalJSON(file)).data;
}
