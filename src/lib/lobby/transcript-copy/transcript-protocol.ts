/** The imported-sources routes. The service stores each session file as an append-only stream of records. */
import * as z from "zod/mini";
import type {
  AgentTool,
  HistoryArchivePosition,
  HistoryArchiveRecord,
  HistoryArchiveSource,
} from "#shared/bridge/transcripts.ts";
import {lenient, lenientList, lenientString} from "#shared/service/lenient.ts";
import {IMPORTED_MESSAGE_TOOLS} from "#shared/service/records.ts";
import {type ApiRequest, apiPath, createServiceClient} from "#src/lib/service/api.ts";

const positive = z.int().check(z.positive());

const capabilitySchema = z.object({
  version: z.literal(2),
  /** Limits a batch's JSON before compression. */
  maxBodyBytes: positive,
  maxRecordsPerRequest: positive,
  tailMessages: positive,
  pageMessages: positive,
  mapperVersion: positive,
  gzip: z.literal(true),
});
export type TranscriptCapability = Readonly<z.infer<typeof capabilitySchema>>;

/** Returns null unless the service accepts transcripts on terms that this client supports. */
export function parseTranscriptCapability(value: unknown): TranscriptCapability | null {
  const {data} = capabilitySchema.safeParse(value);
  return data ? Object.freeze(data) : null;
}

export type ArchivePosition = HistoryArchivePosition;

export const comparePositions = (a: ArchivePosition, b: ArchivePosition): number =>
  a.byteOffset - b.byteOffset || a.fragmentOffset - b.fragmentOffset;

export const isSamePosition = (a: ArchivePosition, b: ArchivePosition): boolean =>
  comparePositions(a, b) === 0;

export function recordStart({provenance, fragment}: HistoryArchiveRecord): ArchivePosition {
  return {byteOffset: provenance.byteOffset, fragmentOffset: fragment?.characterOffset ?? 0};
}

export function recordEnd({provenance, fragment}: HistoryArchiveRecord): ArchivePosition {
  return fragment && !fragment.complete
    ? {byteOffset: provenance.byteOffset, fragmentOffset: fragment.characterEnd}
    : {byteOffset: provenance.byteEnd, fragmentOffset: 0};
}

export interface ImportedSourceKey {
  readonly tool: AgentTool;
  /** For a sub-agent, its parent's session. */
  readonly sessionId: string;
  /** Empty for a main session. */
  readonly agentId: string;
}

const keySchema = z.object({
  tool: z.enum(IMPORTED_MESSAGE_TOOLS),
  sessionId: z.string().check(z.regex(/^[A-Za-z0-9][\w.:-]{0,127}$/)),
  agentId: z.string().check(z.regex(/^(?:[A-Za-z0-9][\w-]{0,127})?$/)),
});

/** Returns undefined for ids that the service does not accept. */
export function importedSourceKey(
  tool: string,
  sessionId: string,
  agentId = "",
): ImportedSourceKey | undefined {
  return keySchema.safeParse({tool, sessionId, agentId}).data;
}

export const keyText = ({tool, sessionId, agentId}: ImportedSourceKey): string =>
  [tool, sessionId, agentId].join("\0");

export const importedSourcesPath = (roomId: string): string => apiPath`/rooms/${roomId}/imported-sources`;

export function importedSourcePath(roomId: string, {tool, sessionId, agentId}: ImportedSourceKey): string {
  return (
    importedSourcesPath(roomId) + apiPath`/${tool}/${sessionId}` + (agentId && apiPath`/agents/${agentId}`)
  );
}

const lookupEntrySchema = z.object({
  key: keySchema,
  state: lenientString,
  completed: lenient(z.object({revision: z.string(), through: z.number()})),
});
export type ImportedSourceEntry = Readonly<z.infer<typeof lookupEntrySchema>>;

export const importedSourceLookupSchema = z.object({sources: lenientList(lookupEntrySchema)});

export function isAlreadyCopied(
  entry: ImportedSourceEntry | undefined,
  source: HistoryArchiveSource,
): boolean {
  return (
    entry?.state === "complete" &&
    entry.completed?.revision === source.revision &&
    entry.completed.through <= source.bytes
  );
}

const positionSchema = z.object({byteOffset: z.int(), fragmentOffset: z.int()});

export const importedSourceStatusSchema = z.object({
  stream: z.string(),
  /** Where the service expects the next record. */
  next: positionSchema,
  /** The start of the last stored record, which is sent again to detect a rewritten file. */
  anchor: lenient(z.object({position: positionSchema})),
});
export type ImportedSourceStatus = Readonly<z.infer<typeof importedSourceStatusSchema>>;

export const storedBatchSchema = z.object({next: positionSchema});

export interface TranscriptClientOptions {
  readonly serverUrl: string;
  readonly token: string | null;
  readonly onUnauthorized?: () => void;
}

const RESPONSE_TIMEOUT_MS = 60_000;
/** Leaves time to upload a full batch over a slow line. */
const BATCH_TIMEOUT_MS = 300_000;

/** A service client that keeps one token, even if the signed-in account changes. */
export function createTranscriptApiClient({
  serverUrl,
  token,
  onUnauthorized = () => undefined,
}: TranscriptClientOptions): ApiRequest {
  const {api} = createServiceClient({
    serverUrl,
    currentToken: () => token,
    onSessionExpired: onUnauthorized,
  });
  return (path, options) =>
    api(path, {timeoutMs: options?.gzip ? BATCH_TIMEOUT_MS : RESPONSE_TIMEOUT_MS, ...options});
}
