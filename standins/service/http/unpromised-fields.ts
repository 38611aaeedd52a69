import {isNonArrayObject} from "#shared/service/fields.ts";
import type {Promised} from "./promised-fields.ts";

/** How a service written by others treats the fields that the protocol does not promise. */
export type UnpromisedFields = "absent" | "null" | "retyped";

const ISO_TIME = /^\d{4}-\d\d-\d\dT[\d:.]+Z$/;

/** The same information in another type: numbers and numeric strings, dates and milliseconds. */
function retype(value: unknown): unknown {
  if (typeof value === "number") return String(value);
  if (typeof value === "string") {
    if (/^[1-9]\d{0,14}$/.test(value)) return Number(value);
    return ISO_TIME.test(value) ? Date.parse(value) : value;
  }
  if (Array.isArray(value)) return value.map(retype);
  return isNonArrayObject(value) ? mapFields(value, retype) : value;
}

const mapFields = (value: object, change: (value: unknown, field: string) => unknown) =>
  Object.fromEntries(Object.entries(value).map(([field, entry]) => [field, change(entry, field)]));

/** Returns a copy that keeps only what is promised. */
export function withoutUnpromised(value: unknown, promised: Promised, treatment: UnpromisedFields): unknown {
  if (promised === "kept" || value === null || value === undefined) return value;
  if (promised === "any type") return treatment === "retyped" ? retype(value) : value;
  if (isList(promised))
    return Array.isArray(value)
      ? value.map(entry => withoutUnpromised(entry, promised[0], treatment))
      : value;
  if (!isNonArrayObject(value)) return value;
  const isPromised = (field: string) => promised[field] !== undefined;
  const fields = Object.entries(value).filter(([field]) => treatment !== "absent" || isPromised(field));
  return mapFields(Object.fromEntries(fields), (entry, field) => {
    const own = promised[field];
    if (own !== undefined) return withoutUnpromised(entry, own, treatment);
    return treatment === "null" ? null : retype(entry);
  });
}

const isList = (promised: Promised): promised is readonly [Promised] => Array.isArray(promised);
