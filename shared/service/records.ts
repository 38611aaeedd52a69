/**
 * The service's records, as schemas and their inferred types. Parse once at the boundary, then trust the result.
 * Only the fields that identify a record are mandatory: other malformed fields are defaulted, malformed list
 * entries are dropped, and unknown fields are stripped. Ids and values that are only compared may be numbers or
 * strings. What an edit saves back is never guessed. Fields typed `unknown` are parsed by the feature that displays
 * them.
 */
export * from "./records/account.ts";
export * from "./records/coordination.ts";
export * from "./records/message.ts";
export * from "./records/model.ts";
export * from "./records/repository.ts";
export * from "./records/room.ts";
export * from "./records/run.ts";
export * from "./records/thread.ts";
