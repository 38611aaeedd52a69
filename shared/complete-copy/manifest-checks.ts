import {isSha256} from "../bytes/digests.ts";
import {compareUtf8} from "../bytes/strict-text.ts";
import {isNonArrayObject, isWholeNumber} from "../service/fields.ts";
import {
  FullProjectError,
  type FullProjectErrorCode,
  type FullProjectErrorDetails,
  fileFolderConflicts,
  isFullProjectPath,
  isObjectId,
  isPlainText,
  validateFullProjectPath,
  validRefName,
  validRefNotCarriedName,
} from "./copy-names.ts";
import {CREDENTIAL_RULES, credentialRuleByName} from "./credential-rules.ts";
import {
  type CarriedRef,
  FILE_MODES,
  type ManifestFile,
  type ManifestHead,
  type ManifestSource,
  type ManifestTotals,
  type ManifestWorking,
  REF_NOT_CARRIED_REASONS,
  type RefNotCarried,
  type WithheldPath,
} from "./manifest-records.ts";

const MAX_IGNORE_DEFAULTS = 64;
const MAX_IGNORE_DEFAULT_BYTES = 256;
const BRANCH_PREFIXES = ["refs/heads/"];

/** Rules that match by name alone. Derived from the list, so that a new rule is enforced on copied files too. */
const NAME_ONLY_RULES: ReadonlySet<unknown> = new Set(
  CREDENTIAL_RULES.filter(rule => rule !== "ssh-private-key"),
);

type Fields<Key extends string> = Readonly<Record<Key, unknown>>;

export function fail(
  message: string,
  details?: FullProjectErrorDetails,
  code: FullProjectErrorCode = "MANIFEST_INVALID",
): never {
  throw new FullProjectError(code, message, details);
}

/** Validates an object with all the required keys and no others except the optional ones. */
export function expectShape<Key extends string>(
  value: unknown,
  label: string,
  required: readonly Key[],
  optional: readonly Key[] = [],
): Fields<Key> {
  const fields = recordOf(value, label);
  for (const key of required) if (!Object.hasOwn(fields, key)) fail(`${label} is missing ${key}.`);
  const known = (key: string) => required.some(name => name === key) || optional.some(name => name === key);
  for (const key in fields) if (!known(key)) fail(`${label} has an unexpected field.`);
  return fields;
}

function recordOf(value: unknown, label: string): Fields<string> {
  return isNonArrayObject(value) ? value : fail(`${label} must be an object.`);
}

function listOf(
  value: unknown,
  label: string,
  maximum: number,
  tooMany?: FullProjectErrorCode,
): readonly unknown[] {
  if (!Array.isArray(value)) fail(`${label} must be a list.`);
  if (value.length > maximum) {
    const count = value.length.toLocaleString("en-US");
    const most = maximum.toLocaleString("en-US");
    const details = {count: value.length, max: maximum};
    fail(`${label} have too many entries (${count}; the most is ${most}).`, details, tooMany);
  }
  return value;
}

const ascending = (previous: string | undefined, next: string) =>
  previous === undefined || compareUtf8(previous, next) < 0;

export function checkSource(value: unknown): ManifestSource {
  const {kind, subdirectory, ignoreDefaults} = expectShape(value, "The manifest source", [
    "kind",
    "subdirectory",
    "ignoreDefaults",
  ]);
  if (kind !== "git" && kind !== "folder") fail("The manifest source kind is not valid.");
  if (subdirectory !== "" && !isFullProjectPath(subdirectory))
    fail("The manifest source folder is not valid.");
  const excludes = listOf(ignoreDefaults, "The folder exclusions", MAX_IGNORE_DEFAULTS);
  if (kind === "git" && excludes.length > 0) fail("A Git source has no folder exclusions.");
  const texts = excludes.filter(text => isPlainText(text, MAX_IGNORE_DEFAULT_BYTES));
  if (texts.length !== excludes.length || new Set(texts).size !== texts.length)
    fail("The folder exclusions are not valid.");
  return Object.freeze({kind, subdirectory, ignoreDefaults: Object.freeze(texts)});
}

export function checkHead(value: unknown): ManifestHead {
  const label = "The manifest HEAD";
  const {kind} = recordOf(value, label);
  if (kind === "detached") {
    const {commit} = expectShape(value, label, ["kind", "commit"]);
    if (isObjectId(commit)) return Object.freeze({kind, commit});
  } else if (kind === "branch" || kind === "unborn") {
    const {ref, commit} = expectShape(value, label, ["kind", "ref", "commit"]);
    if (validRefName(ref, BRANCH_PREFIXES)) {
      if (kind === "branch" && isObjectId(commit)) return Object.freeze({kind, ref, commit});
      if (kind === "unborn" && commit === null) return Object.freeze({kind, ref, commit});
    }
  }
  fail("The manifest HEAD is not valid.");
}

export function checkRefs(value: unknown, maxRefs: number, head: ManifestHead): readonly CarriedRef[] {
  const refs: CarriedRef[] = [];
  for (const item of listOf(value, "The carried refs", maxRefs)) {
    const {name, oid, symbolicTarget} = expectShape(
      item,
      "A carried ref",
      ["name", "oid"],
      ["symbolicTarget"],
    );
    if (
      !validRefName(name) ||
      !isObjectId(oid) ||
      (symbolicTarget !== undefined && typeof symbolicTarget !== "string")
    )
      fail("A carried ref is not valid.");
    if (!ascending(refs.at(-1)?.name, name)) fail("Carried refs must be unique and sorted by UTF-8 bytes.");
    refs.push(Object.freeze(symbolicTarget === undefined ? {name, oid} : {name, oid, symbolicTarget}));
  }
  const byName = new Map(refs.map(ref => [ref.name, ref]));
  for (const {oid, symbolicTarget} of refs) {
    if (symbolicTarget === undefined) continue;
    const target = byName.get(symbolicTarget);
    if (target === undefined || target.symbolicTarget !== undefined || target.oid !== oid)
      fail("A symbolic ref must name another carried, non-symbolic ref with the same object.");
  }
  if (head.kind === "branch" && !byName.has(head.ref)) fail("The HEAD branch is not among the carried refs.");
  if (head.kind === "unborn" && byName.has(head.ref)) fail("An unborn HEAD branch cannot be a carried ref.");
  return Object.freeze(refs);
}

export function checkRefsNotCarried(
  value: unknown,
  maxRefs: number,
  carried: readonly CarriedRef[],
): readonly RefNotCarried[] {
  const carriedNames = new Set(carried.map(ref => ref.name));
  const refs: RefNotCarried[] = [];
  for (const item of listOf(value, "The refs not carried", maxRefs)) {
    const fields = expectShape(item, "A ref not carried", ["name", "reason"]);
    const {name} = fields;
    const reason = REF_NOT_CARRIED_REASONS.find(known => known === fields.reason);
    if (!validRefNotCarriedName(name) || reason === undefined) fail("A ref not carried is not valid.");
    if (!ascending(refs.at(-1)?.name, name))
      fail("Refs not carried must be unique and sorted by UTF-8 bytes.");
    if (carriedNames.has(name)) fail("A ref cannot be both carried and not carried.");
    refs.push(Object.freeze({name, reason}));
  }
  return Object.freeze(refs);
}

export function checkWorking(value: unknown, head: ManifestHead): ManifestWorking {
  const label = "The working tree";
  const {kind} = recordOf(value, label);
  if (kind === "clean") {
    const {commit, tree} = expectShape(value, label, ["kind", "commit", "tree"]);
    if (!isObjectId(commit) || !isObjectId(tree) || commit !== head.commit)
      fail("A clean working tree must be the HEAD commit.");
    return Object.freeze({kind, commit, tree});
  }
  if (kind === "snapshot") {
    const {commit, tree, parent} = expectShape(value, label, ["kind", "commit", "tree", "parent"]);
    if (!isObjectId(commit) || !isObjectId(tree) || parent !== head.commit)
      fail("The working snapshot must have HEAD as its parent.");
    return Object.freeze({kind, commit, tree, parent: head.commit});
  }
  fail("The manifest working tree is not valid.");
}

export function checkFiles(
  value: unknown,
  maxFiles: number,
): {readonly files: readonly ManifestFile[]; readonly bytes: number} {
  const files: ManifestFile[] = [];
  let total = 0;
  for (const item of listOf(value, "The project files", maxFiles, "TOO_MANY_FILES")) {
    const fields = expectShape(item, "A project file", ["path", "mode", "bytes", "oid", "sha256"]);
    const path = validateFullProjectPath(fields.path);
    const mode = FILE_MODES.find(known => known === fields.mode);
    const {bytes, oid, sha256} = fields;
    if (mode === undefined || !isWholeNumber(bytes, 0) || !isObjectId(oid) || !isSha256(sha256))
      fail("A project file entry is not valid.", {path});
    if (!ascending(files.at(-1)?.path, path))
      fail("Project files must be unique and sorted by UTF-8 bytes.", {path});
    if (NAME_ONLY_RULES.has(credentialRuleByName(path)))
      fail("A credential file is in the project copy.", {path}, "CREDENTIAL_FILE_PRESENT");
    total += bytes;
    if (!isWholeNumber(total, 0)) fail("The project size is not valid.");
    files.push(Object.freeze({path, mode, bytes, oid, sha256}));
  }
  for (const [, {path}] of fileFolderConflicts(files))
    fail("A project path is both a file and a folder.", {path});
  return {files: Object.freeze(files), bytes: total};
}

export function checkTotals(
  value: unknown,
  files: number,
  bytes: number,
  maxTreeBytes: number,
): ManifestTotals {
  const totals = expectShape(value, "The project totals", ["files", "bytes"]);
  if (totals.files !== files || totals.bytes !== bytes) fail("The project totals do not match the files.");
  if (bytes > maxTreeBytes) {
    const size = bytes.toLocaleString("en-US");
    const most = maxTreeBytes.toLocaleString("en-US");
    fail(
      `This project is ${size} bytes; the most this server accepts is ${most} bytes.`,
      {bytes, max: maxTreeBytes},
      "TREE_TOO_LARGE",
    );
  }
  return Object.freeze({files, bytes});
}

export function checkWithheld(
  value: unknown,
  maxFiles: number,
  files: readonly ManifestFile[],
  head: ManifestHead,
): readonly WithheldPath[] {
  const copied = new Set(files.map(file => file.path));
  const withheld: WithheldPath[] = [];
  for (const item of listOf(value, "The withheld files", maxFiles)) {
    const fields = expectShape(item, "A withheld file", ["path", "rule", "inHistory"]);
    const path = validateFullProjectPath(fields.path);
    const named = credentialRuleByName(path);
    const rule = named === "probe-ssh-key" ? "ssh-private-key" : named;
    const {inHistory} = fields;
    if (rule === undefined || fields.rule !== rule || typeof inHistory !== "boolean")
      fail("A withheld file entry is not valid.", {path});
    if (!ascending(withheld.at(-1)?.path, path))
      fail("Withheld files must be unique and sorted by UTF-8 bytes.", {path});
    if (copied.has(path)) fail("A withheld file is also in the project copy.", {path});
    if (inHistory && head.commit === null)
      fail("A project without history cannot hold a withheld file in its history.", {path});
    withheld.push(Object.freeze({path, rule, inHistory}));
  }
  return Object.freeze(withheld);
}
