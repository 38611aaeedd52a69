import {createHash} from "node:crypto";
import {deflateSync} from "node:zlib";
import {gitObjectId} from "#shared/bytes/digests.ts";
import {canonicalCommit} from "../transfer-settings.ts";

/** A pack object. Omitted fields are derived from the contents. */
export interface TestObject {
  readonly type: "commit" | "tree" | "blob" | "tag" | "offset-delta" | "reference-delta";
  readonly content: Uint8Array;
  /** The size written in the object header. */
  readonly declared?: number;
  readonly compressed?: Uint8Array;
}

const TYPES = {commit: 1, tree: 2, blob: 3, tag: 4, "offset-delta": 6, "reference-delta": 7} as const;

export const blob = (text: string): TestObject => ({type: "blob", content: Buffer.from(text)});
export const commit = (tree: TestObject): TestObject => ({
  type: "commit",
  content: Buffer.from(canonicalCommit(idOf(tree))),
});

/** Entries as [mode, name, object], in the order given. */
export function tree(
  ...entries: readonly (readonly [string, string | Uint8Array, TestObject])[]
): TestObject {
  const lines = entries.map(([mode, name, object]) =>
    Buffer.concat([
      Buffer.from(`${mode} `),
      Buffer.from(name),
      Buffer.from([0]),
      Buffer.from(idOf(object), "hex"),
    ]),
  );
  return {type: "tree", content: Buffer.concat(lines)};
}

export function idOf({type, content}: TestObject): string {
  return gitObjectId(type === "commit" || type === "tree" || type === "tag" ? type : "blob", content, "sha1");
}

export function objectHeader(type: number, size: number): Buffer {
  const bytes = [(type << 4) | (size % 16)];
  for (let rest = Math.floor(size / 16); rest > 0; rest = Math.floor(rest / 128)) {
    bytes[bytes.length - 1] = (bytes.at(-1) ?? 0) | 128;
    bytes.push(rest % 128);
  }
  return Buffer.from(bytes);
}

/** Builds a pack with a valid checksum. `count` and `stray` make it malformed. */
export function packOf(
  objects: readonly TestObject[],
  {count = objects.length, stray = ""}: {readonly count?: number; readonly stray?: string} = {},
): Buffer {
  const header = Buffer.from("PACK\0\0\0\x02\0\0\0\0");
  header.writeUInt32BE(count, 8);
  const body = objects.flatMap(({type, content, declared = content.length, compressed}) => [
    objectHeader(TYPES[type], declared),
    compressed ?? deflateSync(content),
  ]);
  return sealed(Buffer.concat([header, ...body, Buffer.from(stray)]));
}

export function sealed(pack: Uint8Array): Buffer {
  return Buffer.concat([pack, createHash("sha1").update(pack).digest()]);
}

export function bundleOf(head: string, pack: Uint8Array): Buffer {
  return Buffer.concat([Buffer.from(`# v2 git bundle\n${head} refs/heads/lumora-import\n\n`), pack]);
}

/** Builds a bundle whose commit points at the tree `root`. */
export function bundleOfTree(root: TestObject, ...others: readonly TestObject[]): Buffer {
  const head = commit(root);
  return bundleOf(idOf(head), packOf([head, root, ...others]));
}
