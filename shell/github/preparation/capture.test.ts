import {join} from "node:path";
import {expect, test} from "vitest";
import {testWorkshop} from "#shell/git/testing/test-workshop.ts";
import {ensurePrivateDirectory} from "../brokers/private-records.ts";
import {loadCapture} from "./capture.ts";
import {creationFolderOf} from "./creation-records.ts";
import {exportProject} from "./project-state.ts";

test("a cancellation while the capture is taken rejects cleanly and leaves it usable", async () => {
  const workshop = testWorkshop();
  const folder = workshop.repository("engine", {"a.txt": "a"}).path;
  const creation = creationFolderOf(join(workshop.folder, "control"), folder);
  await ensurePrivateDirectory(creation.path);
  const {signal} = new AbortController();
  const fresh = await exportProject({folder, scratch: workshop.home, signal}, "export");

  await expect(loadCapture(creation, fresh, AbortSignal.abort())).rejects.toMatchObject({name: "AbortError"});

  expect((await loadCapture(creation, fresh, signal)).working).toEqual(fresh.manifest.working);
});
