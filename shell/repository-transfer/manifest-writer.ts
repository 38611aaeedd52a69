import {snapshotDigest} from "#shared/repository-transfer/manifest-values.ts";
import type {RepositoryTransferManifest} from "#shared/repository-transfer/transfer-records.ts";
import type {Steps} from "#shared/time-slicing.ts";

const CHUNK_LENGTH = 4 * 1024;

/** Seals a manifest and returns it as pretty-printed JSON bytes, yielding between steps. */
export function* sealedManifest(manifest: Omit<RepositoryTransferManifest, "source">): Steps<Buffer> {
  const snapshotSha256 = yield* snapshotDigest(manifest);
  const pieces: Buffer[] = [];
  let text = "";
  for (const piece of indented({...manifest, source: {snapshotSha256}}, "\n")) {
    text += piece;
    if (text.length < CHUNK_LENGTH) continue;
    pieces.push(Buffer.from(text));
    text = "";
    yield;
  }
  return Buffer.concat([...pieces, Buffer.from(`${text}\n`)]);
}

/** Streams `JSON.stringify(value, null, 2)` element by element. `line` is the newline and indent for this depth. */
function* indented(value: unknown, line: string): Generator<string, void, undefined> {
  if (typeof value !== "object" || value === null) return yield JSON.stringify(value);
  const [start, end] = Array.isArray(value) ? "[]" : "{}";
  let separator = `${start}${line}  `;
  for (const [name, member] of Object.entries(value)) {
    yield Array.isArray(value) ? separator : `${separator}${JSON.stringify(name)}: `;
    yield* indented(member, `${line}  `);
    separator = `,${line}  `;
  }
  yield separator.startsWith(",") ? `${line}${end}` : `${start}${end}`;
}
