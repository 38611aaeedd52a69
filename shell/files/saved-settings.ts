import {readFileSync, statSync} from "node:fs";
import {isNonArrayObject} from "#shared/service/fields.ts";

/** Reads a small JSON settings file. A corrupt, oversized or missing file yields an empty record. */
export function readSaved(file: string, limit = 8192): Readonly<Record<string, unknown>> {
  try {
    const status = statSync(file);
    if (!status.isFile() || status.size > limit) return {};
    const saved: unknown = JSON.parse(readFileSync(file, "utf8"));
    return isNonArrayObject(saved) ? saved : {};
  } catch {
    return {};
  }
}
