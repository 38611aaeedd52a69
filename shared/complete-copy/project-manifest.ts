/*
 * Turns an unknown value into a frozen manifest, serializes a manifest to canonical text and
 * derives its summary counts. Validation runs in a fixed order and passes earlier results on: the
 * refs are checked against HEAD, the totals against the checked files, and the withheld paths
 * against both files and HEAD. That order also decides which error a manifest with several
 * violations reports. Serialization and the summary do not validate again, so they rely on a
 * manifest that has already passed.
 */
import {compareUtf8} from "../bytes/strict-text.ts";
import {isWholeNumber} from "../service/fields.ts";
import {FULL_PROJECT_DEFAULT_LIMITS, FULL_PROJECT_FORMAT, type FullProjectLimits} from "./copy-names.ts";
import {
  checkFiles,
  checkHead,
  checkRefs,
  checkRefsNotCarried,
  checkSource,
  checkTotals,
  checkWithheld,
  checkWorking,
  expectShape,
  fail,
} from "./manifest-checks.ts";
import type {FullProjectManifest, FullProjectSummary} from "./manifest-records.ts";

/**
 * Serves both as the set of top-level fields that validation expects and as the start of the
 * serialized order. Reordering it changes the canonical text and with it the digest.
 */
const MANIFEST_KEYS = [
  "version",
  "format",
  "objectFormat",
  "source",
  "head",
  "refs",
  "refsNotCarried",
  "commitCount",
  "working",
  "files",
  "totals",
  "withheld",
] as const;

/** A single key order that is correct for every record type in the manifest. */
const CANONICAL_ORDER: string[] = [
  ...MANIFEST_KEYS,
  ...["kind", "subdirectory", "ignoreDefaults", "ref", "commit", "tree", "parent"],
  ...["name", "path", "mode", "bytes", "oid", "sha256", "symbolicTarget", "reason", "rule", "inHistory"],
];

/**
 * Validates a manifest and returns an immutable copy with its keys in canonical order. Throws on the first
 * violation. The receiver of a copy runs the same checks.
 */
export function validateFullProjectManifest(
  value: unknown,
  limits: {readonly [Limit in keyof FullProjectLimits]?: number | null} = {},
): FullProjectManifest {
  // Null and undefined both select the default, while 0 is kept as a real limit.
  const maxFiles = limits.maxFiles ?? FULL_PROJECT_DEFAULT_LIMITS.maxFiles;
  const maxTreeBytes = limits.maxTreeBytes ?? FULL_PROJECT_DEFAULT_LIMITS.maxTreeBytes;
  const maxRefs = limits.maxRefs ?? FULL_PROJECT_DEFAULT_LIMITS.maxRefs;

  const manifest = expectShape(value, "The manifest", MANIFEST_KEYS);
  if (manifest.version !== 1 || manifest.format !== FULL_PROJECT_FORMAT)
    fail("The manifest version or format is not supported.");
  if (manifest.objectFormat !== "sha1") fail("Only SHA-1 Git repositories can be copied.");
  const source = checkSource(manifest.source);
  const head = checkHead(manifest.head);
  const refs = checkRefs(manifest.refs, maxRefs, head);
  const refsNotCarried = checkRefsNotCarried(manifest.refsNotCarried, maxRefs, refs);
  // The condition works in one direction only: a Git source may also have an unborn HEAD and no
  // refs.
  const plainFolder =
    head.kind === "unborn" &&
    head.ref === "refs/heads/main" &&
    refs.length + refsNotCarried.length === 0 &&
    source.subdirectory === "";
  if (source.kind === "folder" && !plainFolder) fail("A plain folder has no Git history.");

  const {commitCount} = manifest;
  if (!isWholeNumber(commitCount, 0)) fail("The commit count is not valid.");
  if (head.commit !== null && commitCount === 0) fail("The commit count does not include HEAD.");
  // An unborn HEAD with carried refs passes with any whole count, since other branches or tags can
  // have commits.
  if (head.commit === null && refs.length === 0 && commitCount > 0)
    fail("A project without history has no commits.");

  const working = checkWorking(manifest.working, head);
  const {files, bytes} = checkFiles(manifest.files, maxFiles);
  // The declared totals are compared with the count and sum that the file check worked out.
  const totals = checkTotals(manifest.totals, files.length, bytes, maxTreeBytes);
  const withheld = checkWithheld(manifest.withheld, maxFiles, files, head);
  // Freezing is shallow, so the nested records have to be frozen by the checks that return them.
  return Object.freeze({
    version: 1,
    format: FULL_PROJECT_FORMAT,
    objectFormat: "sha1",
    source,
    head,
    refs,
    refsNotCarried,
    commitCount,
    working,
    files,
    totals,
    withheld,
  });
}

/** The canonical serialization, whose digest identifies the copy: no whitespace and no trailing newline. */
export function canonicalManifestJSON(manifest: FullProjectManifest): string {
  // Sorting uses UTF-8 bytes, the order validation demands, and works on copies because the
  // manifest's lists may be frozen.
  const byName = (a: {readonly name: string}, b: {readonly name: string}) => compareUtf8(a.name, b.name);
  const byPath = (a: {readonly path: string}, b: {readonly path: string}) => compareUtf8(a.path, b.path);
  const ordered: FullProjectManifest = {
    ...manifest,
    refs: manifest.refs.toSorted(byName),
    refsNotCarried: manifest.refsNotCarried.toSorted(byName),
    files: manifest.files.toSorted(byPath),
    withheld: manifest.withheld.toSorted(byPath),
  };
  // An array as the second argument fixes the key order at every depth and also filters: a field
  // missing from the list would silently vanish from the text. List elements are not filtered.
  return JSON.stringify(ordered, CANONICAL_ORDER);
}

export function summaryFromManifest(manifest: FullProjectManifest): FullProjectSummary {
  return Object.freeze({
    fileCount: manifest.totals.files,
    treeBytes: manifest.totals.bytes,
    commitCount: manifest.commitCount,
    refCount: manifest.refs.length,
    withheldCount: manifest.withheld.length,
  });
}
