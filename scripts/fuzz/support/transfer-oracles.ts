/** Naive reference implementations of the transfer archive rules, used as test oracles. */
import {execFileSync} from "node:child_process";
import {mkdirSync, readFileSync, symlinkSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {sha256Hex} from "#shared/bytes/digests.ts";
import type {RepositoryTransferValidation} from "#shared/repository-transfer/repository-transfer.ts";
import {fold, type PathKind} from "#shared/repository-transfer/transfer-paths.ts";
import type {GitIndexEntry} from "#shared/repository-transfer/transfer-records.ts";

/**
 * Stops links that lead back to themselves, which would otherwise refill `waiting` forever. The
 * 41st link followed for one path counts as a loop.
 */
const MAX_EXPANSIONS = 40;

/** Whether every symlink resolves inside the root without looping. */
export function linksStayInside(links: ReadonlyMap<string, string>): boolean {
  const folded = new Map([...links].map(([path, target]) => [fold(path), target]));
  return [...links].every(([path, target]) => {
    // A target starts at the folder of its link, so the link's own name is dropped. The link `a/b`
    // to `../c` gives `a`, `..`, `c` and ends at `c`. The folders are walked as well, since one of
    // them may be a link.
    const waiting = [...path.split("/").slice(0, -1), ...target.split("/")];
    const position: string[] = [];
    let expansions = 0;
    for (let part = waiting.shift(); part !== undefined; part = waiting.shift()) {
      if (part === "" || part === ".") continue;
      if (part === "..") {
        // With nothing left to pop, `..` would climb above the root: the link `a` to `../x` fails
        // here.
        if (position.pop() === undefined) return false;
        continue;
      }
      position.push(part);
      const next = folded.get(fold(position.join("/")));
      if (next === undefined) continue;
      if (++expansions > MAX_EXPANSIONS) return false;
      // The target replaces the link's name and goes before the parts still waiting. If `d` links
      // to `e/f`, then `d/x` goes on as `e`, `f`, `x`.
      position.pop();
      waiting.unshift(...next.split("/"));
    }
    return true;
  });
}

/** Whether two paths collide after case and Unicode folding. */
export function pathsCollide(paths: readonly (readonly [path: string, kind: PathKind])[]): boolean {
  const known = new Map<string, {text: string; kind: PathKind; isExplicit: boolean}>();
  for (const [path, kind] of paths) {
    const parts = path.split("/");
    // Each leading folder is registered too, so `a/b` also claims `a` as a directory.
    for (const depth of parts.keys()) {
      const text = parts.slice(0, depth + 1).join("/");
      const isWhole = text === path;
      const wanted = isWhole ? kind : "directory";
      const entry = known.get(fold(text));
      // Three things collide: another spelling of the same folded path, another kind, and a path
      // listed twice. `a/b` followed by the directory `a` is fine, because `a` was only implied
      // until then.
      if (
        entry !== undefined &&
        (entry.text !== text || entry.kind !== wanted || (isWhole && entry.isExplicit))
      )
        return true;
      // Once a path has been listed it stays explicit, even when a later path merely passes
      // through it. Otherwise a second listing after that would go unnoticed.
      known.set(fold(text), {text, kind: wanted, isExplicit: isWhole || entry?.isExplicit === true});
    }
  }
  return false;
}

/** Returns how Git or the file system disagrees with an accepted archive's manifest, if they do. */
export function findContradiction(
  {directory, manifest}: RepositoryTransferValidation,
  folder: string,
): string | undefined {
  const repository = join(folder, "git");
  execFileSync("git", [
    "init",
    "--quiet",
    "--bare",
    "--template=",
    `--object-format=${manifest.objectFormat}`,
    repository,
  ]);
  // Git reads the archive's own index through `GIT_INDEX_FILE`, while the objects come from the
  // new repository.
  const git = (args: readonly string[], input = "") =>
    execFileSync("git", ["-C", repository, ...args], {
      input,
      encoding: "utf8",
      env: {...process.env, GIT_INDEX_FILE: join(directory, "index.bin")},
    });
  // `hash-object` takes one type per call, hence the groups. It prints the ids in the order of the
  // paths, and `-w` stores the objects that `rev-list` and `ls-tree` need below.
  for (const [type, objects] of Map.groupBy(manifest.objects, object => object.type)) {
    const paths = objects.map(({oid}) => `${join(directory, "objects", oid)}\n`).join("");
    const oids = git(
      ["hash-object", "-w", "--literally", "--no-filters", "-t", type, "--stdin-paths"],
      paths,
    );
    if (oids !== objects.map(({oid}) => `${oid}\n`).join("")) return "Git gives an object another id.";
  }

  const {entries} = manifest.index;
  // Without an index the listing is empty, so a manifest that still has entries is a
  // contradiction.
  const staged = manifest.index.present ? git(["ls-files", "--stage", "-v", "-z"]) : "";
  if (staged !== entries.map(listedEntry).join("")) return "Git finds other entries in the index.";

  const roots = [...manifest.refs, ...entries].map(({oid}) => oid);
  if (manifest.head.oid !== null) roots.push(manifest.head.oid);
  const reached = git(
    ["rev-list", "--objects", "--no-object-names", "--indexed-objects", "--stdin"],
    roots.join("\n"),
  );
  const expected = manifest.objects.map(({oid}) => oid);
  // Both lists are sorted because Git's walk has its own order. An object that nothing reaches
  // fails here just as one missing from the manifest does.
  if (reached.split("\n").filter(Boolean).sort().join() !== expected.sort().join())
    return "Git reaches other objects.";

  const commits = manifest.objects.filter(({type}) => type === "commit");
  for (const {oid} of commits) {
    const links = git(["ls-tree", "-r", "-z", oid])
      .split("\0")
      .filter(entry => entry.startsWith("120000 "));
    // An entry reads `120000 blob <oid>`, a tab and the path. The third word names the object
    // whose content is the link's target.
    const targets = links.map(entry => {
      const [status = "", path = ""] = entry.split("\t");
      return [path, readFileSync(join(directory, "objects", status.split(" ")[2] ?? ""), "utf8")] as const;
    });
    if (!linksStayInside(new Map(targets))) return "A commit's link leaves the project.";
  }
  return findWorkingContradiction(directory, manifest, join(folder, "tree"));
}

function listedEntry({path, mode, oid, stage, assumeUnchanged, skipWorktree}: GitIndexEntry): string {
  // These are the tags of `ls-files -v`, in lower case for entries assumed unchanged. Such an
  // entry at stage 0 starts with `h`.
  const tag = skipWorktree ? "S" : stage > 0 ? "M" : "H";
  return `${assumeUnchanged ? tag.toLowerCase() : tag} ${mode} ${oid} ${stage}\t${path}\0`;
}

/** Writes the working tree out as a receiver would. */
function findWorkingContradiction(
  directory: string,
  {directories, files}: RepositoryTransferValidation["manifest"],
  tree: string,
): string | undefined {
  const links = new Map<string, string>();
  try {
    mkdirSync(tree);
    // Sorting puts `a` before `a/b`. `mkdirSync` fails here if a parent is missing or the path
    // exists.
    for (const path of [...directories].sort()) mkdirSync(join(tree, path));
    for (const {path, sha256, mode, size} of files) {
      const content = readFileSync(join(directory, "files", sha256));
      if (content.length !== size || sha256Hex(content) !== sha256) return "A file has other contents.";
      if (mode === "120000") links.set(path, content.toString());
      // Links are written last, so that nothing is written through them.
      else writeFileSync(join(tree, path), content, {flag: "wx"});
    }
    for (const [path, target] of links) symlinkSync(target, join(tree, path));
  } catch (error) {
    // Names that the file system cannot keep apart also end up here, as does a missing content
    // file.
    return `The working tree cannot be written: ${error}`;
  }
  return linksStayInside(links) ? undefined : "A link leaves the project.";
}
