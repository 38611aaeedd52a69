/*
 * Walks the raw body of a Git object and produces the ids it points to, each with the type its
 * target must have. Blobs end at once, trees are cut into binary entries, and commits and tags
 * have their text headers checked line by line before fields are looked up. The work is done by
 * generators, so a caller can pause between steps, while the array form drains the same generator
 * and drops the pauses. Malformed input throws through the transfer error helpers.
 */
import type {GitObjectFormat, GitObjectType} from "../bytes/digests.ts";
import {compareUtf8} from "../bytes/strict-text.ts";
import {decode, oidWidth, requireOid} from "./manifest-values.ts";
import {refuseTransfer} from "./transfer-errors.ts";
import {fold, validateTransferPath} from "./transfer-paths.ts";
import {isFileMode, isObjectType, type TransferFileMode} from "./transfer-records.ts";

/** A reference to another object, with that object's required type. */
export type GitObjectReference = HeaderReference | TreeEntryReference;

interface HeaderReference {
  readonly oid: string;
  readonly type: GitObjectType;
  readonly source: "commit-tree" | "commit-parent" | "tag-target";
}

/**
 * The `source` value tells the two reference shapes apart: a name and a mode exist only when it is
 * "tree-entry".
 */
interface TreeEntryReference {
  readonly oid: string;
  readonly type: "tree" | "blob";
  readonly source: "tree-entry";
  readonly name: string;
  readonly mode: TransferFileMode | typeof FOLDER_MODE;
}

/** Yields references one at a time, and undefined where parsing may pause. */
export type ReferenceSteps = Generator<GitObjectReference | undefined, void, undefined>;

const FOLDER_MODE = "40000";

/** Returns an object's references in order. Throws on anything an archive cannot represent. */
export function parseGitObjectReferences(
  type: GitObjectType,
  body: Uint8Array,
  objectFormat: GitObjectFormat = "sha1",
): readonly GitObjectReference[] {
  const references: GitObjectReference[] = [];
  for (const reference of readReferences(type, body, objectFormat))
    if (reference !== undefined) references.push(reference);
  return Object.freeze(references);
}

/**
 * Nothing is checked until the first step is taken. A tree may fail after earlier entries were
 * already yielded, so those count as provisional until the generator finishes.
 */
export function* readReferences(
  type: GitObjectType,
  body: Uint8Array,
  format: GitObjectFormat,
): ReferenceSteps {
  const hashBytes = oidWidth(format) / 2;
  if (!isObjectType(type)) refuseTransfer("INVALID_OBJECT", "Invalid Git object data.");
  if (type === "blob") return;
  // This is a view on the caller's memory, not a copy, so the body must stay unchanged while the
  // generator is paused.
  const bytes = Buffer.from(body.buffer, body.byteOffset, body.length);
  if (type === "tree") yield* readTree(bytes, format, hashBytes);
  else yield* readHeader(type, bytes, format);
}

function* readTree(body: Buffer, format: GitObjectFormat, hashBytes: number): ReferenceSteps {
  const names = new Set<string>();
  let previous = "";
  let position = 0;
  while (position < body.length) {
    const space = body.indexOf(" ", position);
    const nul = space === -1 ? -1 : body.indexOf(0, space);
    // An entry is mode, space, name, NUL, then the raw id. For "100644 a" with SHA-1, the space is
    // at 6, the NUL at 8 and the entry ends at 8 + 1 + 20 = 29.
    const end = nul + 1 + hashBytes;
    if (nul === -1 || end > body.length) refuseTransfer("INVALID_OBJECT", "Malformed Git tree.");
    const mode = body.toString("latin1", position, space);
    if (mode === "160000")
      refuseTransfer(
        "UNSUPPORTED_SUBMODULE",
        "Git submodules require a separate complete transfer and are not supported by this format yet.",
      );
    if (mode !== FOLDER_MODE && !isFileMode(mode))
      refuseTransfer("INVALID_OBJECT", "Unsupported Git tree mode.");

    const name = validateTransferPath(decode(body.subarray(space + 1, nul), "INVALID_OBJECT"));
    if (name.includes("/")) refuseTransfer("INVALID_OBJECT", "A Git tree entry must be one path component.");
    const folded = fold(name);
    // The order check cannot replace this one: file "a", file "a.b" and folder "a" have the
    // ascending keys "a", "a.b" and "a/", yet two of the names are equal.
    if (names.has(folded))
      refuseTransfer("PATH_COLLISION", "A historical Git tree contains colliding paths.");
    names.add(folded);
    // Git sorts a directory as if its name ended with a slash.
    const key = mode === FOLDER_MODE ? `${name}/` : name;
    if (compareUtf8(previous, key) >= 0)
      refuseTransfer("INVALID_OBJECT", "Git tree entries are not uniquely sorted.");
    previous = key;

    const oid = requireOid(body.toString("hex", nul + 1, end), format);
    const type = mode === FOLDER_MODE ? "tree" : "blob";
    yield Object.freeze({oid, type, source: "tree-entry", name, mode});
    position = end;
  }
}

const HEADER_LINE = /\n(?: |[A-Za-z][A-Za-z0-9-]* )[^\n\0]*/y;

function* readHeader(type: "commit" | "tag", body: Buffer, format: GitObjectFormat): ReferenceSteps {
  const boundary = body.indexOf("\n\n");
  if (boundary === -1) refuseTransfer("INVALID_OBJECT", "Git commit or tag has no header boundary.");
  // The added newline gives the first line the same shape as the others. Latin-1 maps each byte to
  // one character, so header text that is not UTF-8 still passes.
  const header = `\n${body.toString("latin1", 0, boundary)}`;
  let position = 0;
  while (position < header.length) {
    // The sticky pattern is shared by all running generators, so its position is set anew before
    // each test. A NUL ends a match, and the next test then fails for lack of a newline.
    HEADER_LINE.lastIndex = position;
    if (!HEADER_LINE.test(header)) refuseTransfer("INVALID_OBJECT", "Malformed Git object headers.");
    position = HEADER_LINE.lastIndex;
    yield;
  }
  if (type === "commit") {
    // Asking for two values is enough to detect a duplicate.
    const [tree, another] = valuesOf("tree", header);
    if (tree === undefined || another !== undefined || !header.startsWith("\ntree "))
      refuseTransfer("INVALID_OBJECT", "A commit must identify exactly one root tree.");
    yield Object.freeze({oid: requireOid(tree, format), type: "tree", source: "commit-tree"});
    for (const parent of valuesOf("parent", header))
      yield Object.freeze({oid: requireOid(parent, format), type: "commit", source: "commit-parent"});
  } else {
    const [oid, anotherOid] = valuesOf("object", header);
    const [target, anotherTarget] = valuesOf("type", header);
    if (oid === undefined || anotherOid !== undefined || anotherTarget !== undefined || !isObjectType(target))
      refuseTransfer("INVALID_OBJECT", "An annotated tag must identify one typed target.");
    yield Object.freeze({oid: requireOid(oid, format), type: target, source: "tag-target"});
  }
}

/** Yields the value of each header line with this field name. */
function* valuesOf(field: string, header: string): Generator<string, void, undefined> {
  // The newline and the space around the name keep continuation lines and longer field names from
  // matching.
  const start = `\n${field} `;
  for (let at = header.indexOf(start); at !== -1; at = header.indexOf(start, at + 1)) {
    // The last header line has no newline after it, so its value runs to the end of the header.
    const end = header.indexOf("\n", at + 1);
    yield header.slice(at + start.length, end === -1 ? undefined : end);
  }
}
