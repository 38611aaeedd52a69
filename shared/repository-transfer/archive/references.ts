/*
 * Checks the refs and the HEAD listed in a manifest and turns them into frozen records. checkRefs
 * first fills a map by name and then walks the symbolic links in it, so a ref may point at one
 * listed later. checkHead needs that map, so it runs after checkRefs. Ids are checked here for
 * form and mutual agreement, not against the objects.
 */
import type {GitObjectFormat} from "#shared/bytes/digests.ts";
import type {Steps} from "#shared/time-slicing.ts";
import {objectKeys, requireOid} from "../manifest-values.ts";
import {refuseTransfer} from "../transfer-errors.ts";
import {pathRegistry, validRef} from "../transfer-paths.ts";
import type {TransferHead, TransferRef} from "../transfer-records.ts";

export type RefsByName = ReadonlyMap<string, TransferRef>;

export function* checkRefs(listed: readonly unknown[], format: GitObjectFormat): Steps<RefsByName> {
  const names = pathRegistry();
  const refs = new Map<string, TransferRef>();
  for (const value of listed) {
    const {name, oid, symbolicTarget} = objectKeys(value, ["name", "oid"], ["symbolicTarget"]);
    if (!validRef(name) || (symbolicTarget !== undefined && !validRef(symbolicTarget)))
      refuseTransfer("INVALID_MANIFEST", "Invalid Git reference.");
    // Names share one path registry as files, so refs/heads/main refuses both refs/heads/Main and
    // refs/heads/main/x.
    names.add(name, "file");
    const ref = {name, oid: requireOid(oid, format)};
    refs.set(name, Object.freeze(symbolicTarget === undefined ? ref : {...ref, symbolicTarget}));
    yield;
  }
  yield* checkChains(refs);
  return refs;
}

/** Every symbolic ref must resolve to a direct ref through listed refs that have the same id. */
function* checkChains(refs: RefsByName): Steps {
  // Names whose chains have passed. A later walk stops on reaching one, so shared chains are not
  // followed again.
  const verified = new Set<string>();
  for (const start of refs.values()) {
    const chain = new Set<string>();
    let ref = start;
    while (!verified.has(ref.name)) {
      if (chain.has(ref.name)) refuseTransfer("INVALID_OBJECT", "Symbolic Git references contain a cycle.");
      chain.add(ref.name);
      if (ref.symbolicTarget === undefined) break;
      const target = refs.get(ref.symbolicTarget);
      // Comparing with the start suffices, because every earlier link already had that id.
      if (target === undefined || target.oid !== start.oid)
        refuseTransfer("MISSING_OBJECT", "A symbolic reference target is missing or inconsistent.");
      ref = target;
      yield;
    }
    for (const name of chain) verified.add(name);
  }
}

export function checkHead(value: unknown, format: GitObjectFormat, refs: RefsByName): TransferHead {
  if (typeof value !== "object" || value === null || !("kind" in value) || value.kind !== "symbolic") {
    const {kind, oid} = objectKeys(value, ["kind", "oid"]);
    if (kind !== "detached") refuseTransfer("INVALID_MANIFEST", "Invalid HEAD kind.");
    return Object.freeze({kind, oid: requireOid(oid, format)});
  }
  const {ref, oid} = objectKeys(value, ["kind", "ref", "oid"]);
  if (!validRef(ref)) refuseTransfer("INVALID_MANIFEST", "Invalid symbolic HEAD.");
  if (oid === null) {
    if (refs.has(ref)) refuseTransfer("INVALID_MANIFEST", "Unborn HEAD contradicts an existing reference.");
    return Object.freeze({kind: "symbolic", ref, oid});
  }
  const commit = requireOid(oid, format);
  // An unlisted ref yields undefined, which differs from any valid id, so this one test also
  // refuses a HEAD with an id but no ref.
  if (refs.get(ref)?.oid !== commit)
    refuseTransfer("MISSING_OBJECT", "HEAD does not match its original reference.");
  return Object.freeze({kind: "symbolic", ref, oid: commit});
}
