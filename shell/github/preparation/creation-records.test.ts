import {expect, test} from "vitest";
import {ensurePrivateDirectory} from "../brokers/private-records.ts";
import {socketFolder} from "../testing/socket-folder.ts";
import {creationFolderOf} from "./creation-records.ts";

test("finds a journaled push of more refs than fit in an ordinary record", async () => {
  const creation = creationFolderOf(await socketFolder(), "/work/app");
  await ensurePrivateDirectory(creation.path);
  const refs = Array.from({length: 2000}, (_, index) => ({name: `refs/tags/v${index}`, oid: "a".repeat(40)}));

  await creation.log({phase: "push-request", repositoryId: 1, refs});

  expect(await creation.hasPushed(refs)).toBe(true);
  expect(await creation.hasPushed([{name: "refs/tags/v1", oid: "b".repeat(40)}])).toBe(false);
});
