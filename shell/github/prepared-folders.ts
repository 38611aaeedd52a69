import {readdir} from "node:fs/promises";
import {join} from "node:path";
import * as z from "zod/mini";
import {sha256Hex} from "#shared/bytes/digests.ts";
import type {BrokerIdentity} from "./brokers/identity.ts";
import {readOptionalJSON, readPrivateJSON, replacePrivateJSON} from "./brokers/private-records.ts";
import {PublicError} from "./error-copy.ts";
import {repositoryIdSchema} from "./relay.ts";

const RECORD_NAME = /^prepared-[0-9a-f]{64}\.json$/;

const placeSchema = z.object({serverOrigin: z.string(), folder: z.string()});
const recordSchema = z.object({
  version: z.literal(1),
  actorId: z.string(),
  ...placeSchema.shape,
  repository: z.object({id: repositoryIdSchema, owner: z.string(), name: z.string()}),
});

export type PreparedRepository = z.infer<typeof recordSchema>["repository"];

/** Persists, per account, which GitHub repository a folder was prepared for. */
export function createPreparedFolders(controlRoot: string, serverOrigin: string) {
  const fileOf = ({actorId}: BrokerIdentity, folder: string) =>
    join(controlRoot, `prepared-${sha256Hex(`${actorId}\0${serverOrigin}\0${folder}`)}.json`);

  function validate(value: unknown, {actorId}: BrokerIdentity, folder: string) {
    const {data: record} = recordSchema.safeParse(value);
    if (record?.folder !== folder || record.actorId !== actorId || record.serverOrigin !== serverOrigin)
      throw new PublicError("The saved GitHub preparation does not belong to this project.");
    return record;
  }

  return {
    async add(account: BrokerIdentity, folder: string, repository: PreparedRepository): Promise<void> {
      const {actorId} = account;
      const record = validate({version: 1, actorId, serverOrigin, folder, repository}, account, folder);
      await replacePrivateJSON(fileOf(account, folder), record);
    },

    async repositoryOf(account: BrokerIdentity, folder: string): Promise<PreparedRepository | undefined> {
      const stored = await readOptionalJSON(fileOf(account, folder));
      return stored === undefined ? undefined : validate(stored, account, folder).repository;
    },

    /** Covers every account, so the caller need not identify the current one first. */
    async isPreparedByAnyone(folder: string): Promise<boolean> {
      for (const name of await readdir(controlRoot)) {
        if (!RECORD_NAME.test(name)) continue;
        const {data: place} = placeSchema.safeParse(await readPrivateJSON(join(controlRoot, name)));
        if (place?.folder === folder && place.serverOrigin === serverOrigin) return true;
      }
      return false;
    },
  };
}
