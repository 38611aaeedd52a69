import * as z from "zod/mini";
import type {FullImportReceipt, WithheldPath} from "#shared/bridge/project-copies.ts";
import {isObjectId} from "#shared/complete-copy/copy-names.ts";
import {fieldOf} from "#shared/service/fields.ts";
import {lenient} from "#shared/service/lenient.ts";
import {countSchema, isName} from "./state-fields.ts";

// The caps keep a state file with a full receipt below the size that is read back.
export const MAX_RECEIPT_ENTRIES = 10_000;
const MAX_RECEIPT_TEXT = 4096;
const MAX_LABEL_LENGTH = 64;
const RECEIPT_LIST_BYTES = 4 * 1024 * 1024;
const DESKTOP_LIST_BYTES = 1024 * 1024;

const HEAD_KINDS = ["branch", "detached", "unborn"] as const;

/** The lists that only the exporter produces; the service never sends them. */
const DESKTOP_RECEIPT_LISTS = [
  "filteredNotCopied",
  "foldersNotCopied",
  "historyHoldsWithheld",
  "contentWithheld",
] as const;

export type StoredReceipt = {-readonly [Field in keyof FullImportReceipt]?: FullImportReceipt[Field]};

const count = lenient(countSchema);
const commitId = z.string().check(z.refine(isObjectId));

const scalarsSchema = z.object({
  fileCount: count,
  totalBytes: count,
  commitCount: count,
  refCount: count,
  uploadedBytes: count,
  withheldCount: count,
  stashCount: count,
  contentWithheldCount: count,
  head: lenient(
    z.object({
      kind: z.enum(HEAD_KINDS),
      ref: lenient(z.custom<string>(ref => isName(ref, 1024))),
      commit: lenient(z.nullable(commitId)),
    }),
  ),
  workingCommit: lenient(commitId),
  createdWorkingCommit: lenient(z.boolean()),
});

export function parseWithheldPath(entry: unknown): WithheldPath | undefined {
  const [path, rule, inHistory] = ["path", "rule", "inHistory"].map(name => fieldOf(entry, name));
  return isName(path, MAX_RECEIPT_TEXT) && isName(rule, MAX_LABEL_LENGTH) && typeof inHistory === "boolean"
    ? {path, rule, inHistory}
    : undefined;
}

function parseRefNotCarried(entry: unknown) {
  const [name, reason] = ["name", "reason"].map(field => fieldOf(entry, field));
  return isName(name, MAX_RECEIPT_TEXT) && isName(reason, MAX_LABEL_LENGTH) ? {name, reason} : undefined;
}

/** The longest prefix of the valid entries that fits the entry limit and `maxBytes` of text. */
function capped<Entry>(
  values: readonly unknown[],
  parse: (value: unknown) => Entry | undefined,
  textOf: (entry: Entry) => string,
  maxBytes: number,
): Entry[] {
  const kept: Entry[] = [];
  let bytes = 0;
  for (const value of values) {
    const entry = parse(value);
    if (entry === undefined) continue;
    bytes += Buffer.byteLength(textOf(entry));
    if (kept.length === MAX_RECEIPT_ENTRIES || bytes > maxBytes) break;
    kept.push(entry);
  }
  return kept;
}

const isPath = (value: unknown) => isName(value, MAX_RECEIPT_TEXT);

const cappedPaths = (values: readonly unknown[]) =>
  capped(values, value => (isPath(value) ? value : undefined), String, DESKTOP_LIST_BYTES);

/** Rebuilds a receipt from its valid fields, with capped lists. */
export function normalizeReceipt(value: Readonly<Record<string, unknown>>): StoredReceipt {
  const receipt: StoredReceipt = scalarsSchema.parse(value);
  const {withheld, refsNotCarried} = value;
  if (Array.isArray(withheld))
    receipt.withheld = capped(withheld, parseWithheldPath, entry => entry.path, RECEIPT_LIST_BYTES);
  if (Array.isArray(refsNotCarried))
    receipt.refsNotCarried = capped(refsNotCarried, parseRefNotCarried, ref => ref.name, RECEIPT_LIST_BYTES);

  for (const name of DESKTOP_RECEIPT_LISTS) {
    const list = value[name];
    if (!Array.isArray(list)) continue;
    const kept = cappedPaths(list);
    const fullLength = list.filter(isPath).length;
    const truncated = kept.length < fullLength;
    // A path missing from this list would read as "not in the history", so it is all or nothing.
    if (truncated && name === "historyHoldsWithheld") continue;
    receipt[name] = kept;
    if (truncated && name === "contentWithheld")
      receipt.contentWithheldCount = Math.max(receipt.contentWithheldCount ?? 0, fullLength);
  }
  return receipt;
}
