/**
 * Times reviewing a checkout and inspecting its snapshot against plain Git and sha256sum.
 *
 *   npm run bench -- repository-review [--files 100000] [--folder /tmp/x]
 *
 * `--folder` keeps the checkout for the next run.
 */
import {execFile, execFileSync} from "node:child_process";
import {existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {parseArgs, promisify} from "node:util";
import {inspectBundle} from "#shared/git-project/bundle-inspector.ts";
import {settings} from "#shared/git-project/transfer-settings.ts";
import {EXCLUDED_DIRECTORIES, privateName, validRelative} from "#shell/local-projects/folder-rules.ts";
import {captureRepositorySnapshot} from "#shell/local-projects/review/repository-review.ts";
import {createGitProjectExport} from "#shell/local-projects/snapshot/git-project-export.ts";
import {timed} from "./support/timed.ts";

const {values} = parseArgs({
  options: {files: {type: "string", default: "100000"}, folder: {type: "string"}},
});
const FILES = Number(values.files);
const FILES_IN_FOLDER = 20;

function buildCheckout(root: string): void {
  for (let index = 0; index < FILES; index++) {
    const module = Math.floor(index / FILES_IN_FOLDER);
    const folder = join(root, `packages/area-${module % 60}/module-${module}`);
    if (index % FILES_IN_FOLDER === 0) mkdirSync(folder, {recursive: true});
    writeFileSync(
      join(folder, `file-${index}.ts`),
      `export const value${index} = ${index};\n`.repeat(20 + (index % 60)),
    );
  }
  const git = (...args: readonly string[]) => execFileSync("git", ["-C", root, ...args]);
  git("init", "--quiet", "--initial-branch=main");
  git("add", ".");
  git("-c", "user.name=Ada", "-c", "user.email=ada@lumora.invalid", "commit", "--quiet", "-m", "First");
}

const run = promisify(execFile);
const folder = realpathSync(values.folder ?? mkdtempSync(join(tmpdir(), "lumora-benchmark-")));
const root = join(folder, `checkout-${FILES}`);
try {
  if (!existsSync(root)) buildCheckout(root);
  const plain = (command: string) =>
    timed(command, () => run("sh", ["-c", command], {cwd: root, maxBuffer: 2 ** 30}));
  console.log(`${FILES} files`);
  await plain("git ls-files -z | xargs -0 sha256sum");
  await plain("git status --porcelain");

  const checkout = {
    id: "checkout",
    path: root,
    branch: "main",
    available: true,
    sources: [],
    lastUsedAt: null,
    remote: "none",
    tobbleProject: null,
  } as const;
  const {previewGit, exportGit} = createGitProjectExport({
    getCheckout: async () => ({checkout, name: "Benchmark", git: true}),
    validRelative,
    privateName,
    excludedDirectories: EXCLUDED_DIRECTORIES,
  });
  await timed("checkout fingerprint", () => captureRepositorySnapshot(root));
  const preview = await timed("review of every file", () => previewGit("checkout"));
  if (preview.files.length !== FILES) throw new Error(preview.notice ?? "Files are missing.");
  const paths = preview.files.map(({path}) => path);
  const {bundle} = await timed("export of every file", () => exportGit(preview.id, paths));
  const {files} = await timed("inspection of the snapshot", () => inspectBundle(bundle, settings()));
  if (files.length !== FILES) throw new Error("The snapshot is incomplete.");
} finally {
  if (values.folder === undefined) rmSync(folder, {recursive: true, force: true});
}
