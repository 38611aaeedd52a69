import {writeFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test} from "vitest";
import {importGitProjectBundle} from "#shared/git-project/git-project.ts";
import {testWorkshop} from "#shell/git/testing/test-workshop.ts";
import {launchDesktop} from "./support/desktop.ts";
import {programWithPage} from "./support/page-program.ts";

test("the renderer previews a local project and exports a snapshot of selected files", async () => {
  const workshop = testWorkshop();
  const {path} = workshop.repository("engine", {"a.txt": "a", "src/b.ts": "b", ".env": "KEY=1"});
  writeFileSync(join(workshop.home, ".claude.json"), JSON.stringify({projects: {[path]: {}}}));

  const desktop = await launchDesktop({
    home: workshop.home,
    program: await programWithPage("<!doctype html><title>Lobby</title>"),
    env: {CODEX_HOME: ""},
  });
  const page = await desktop.window();
  const invoke = async (request: string) => Object(await page.evaluate(`orbelle.${request}`));
  const {projects} = await invoke("discoverProjects()");
  const id = JSON.stringify(projects[0].checkouts[0].id);
  const repository = {kind: "git", branch: "main", changes: {staged: 0, unstaged: 0, unchecked: 1}};

  const preview = await invoke(`previewProject(${id})`);
  expect(preview).toMatchObject({complete: true, repository, files: [{path: "a.txt"}, {path: "src/b.ts"}]});
  const review = await invoke(`previewGitProject(${id})`);
  expect(review).toMatchObject({complete: true, repository, files: [{path: "a.txt"}, {path: "src/b.ts"}]});

  // Typed arrays are passed out of the page as plain arrays.
  const {bundle, ...snapshot} = await invoke(
    `exportGitProject(${JSON.stringify(review.id)}, ["src/b.ts"]).then(({bundle, ...snapshot}) =>
      ({...snapshot, bundle: [...bundle]}))`,
  );
  const {files, commit, digest} = await importGitProjectBundle(Uint8Array.from(bundle));
  expect(files.map(file => [file.path, file.bytes.toString()])).toEqual([["src/b.ts", "b"]]);
  expect(snapshot).toMatchObject({format: "git-bundle-v1", name: "engine", commit, digest, totalBytes: 1});
});
