/*
 * Keeps the records of one session file in file order and turns them back into rows. A position is
 * the byte offset of a row plus a character offset inside a row that was split into fragments.
 * Appending admits a record only at the stream's next position, and joining fragments relies on
 * that order.
 */
import {isDeepStrictEqual} from "node:util";
import {z} from "zod";
import {HttpError} from "../http/router.ts";

const offset = z.int().min(0);

export const recordSchema = z.strictObject({
  id: z.string().min(1),
  kind: z.string(),
  speaker: z.enum(["user", "assistant", "tool", "unknown"]),
  authority: z.literal("historical-data"),
  data: z.unknown(),
  provenance: z.object({line: z.int().min(1), byteOffset: offset, byteEnd: offset}),
  notices: z.array(z.string()),
  fragment: z.object({characterOffset: offset, characterEnd: offset, complete: z.boolean()}).optional(),
});
export type SourceRecord = z.infer<typeof recordSchema>;

export interface Position {
  readonly byteOffset: number;
  readonly fragmentOffset: number;
}

/** The append-only records of one session file. */
export interface SourceStream {
  readonly id: string;
  readonly records: SourceRecord[];
}

/**
 * Negative if `a` comes first. The fragment offset decides only between positions in the same row.
 */
const compare = (a: Position, b: Position) =>
  a.byteOffset - b.byteOffset || a.fragmentOffset - b.fragmentOffset;

const startOf = ({provenance, fragment}: SourceRecord): Position => ({
  byteOffset: provenance.byteOffset,
  fragmentOffset: fragment?.characterOffset ?? 0,
});

/**
 * Take a row from byte 100 to 300 whose first fragment holds characters 0 to 50. That fragment
 * ends at 100/50, and the row's last fragment ends at 300/0.
 */
const endOf = ({provenance, fragment}: SourceRecord): Position =>
  fragment?.complete === false
    ? {byteOffset: provenance.byteOffset, fragmentOffset: fragment.characterEnd}
    : {byteOffset: provenance.byteEnd, fragmentOffset: 0};

/** Where the stream continues, and the start of its last record. */
export function positionOf({records}: SourceStream): {next: Position; anchor?: {position: Position}} {
  const last = records.at(-1);
  return last
    ? {next: endOf(last), anchor: {position: startOf(last)}}
    : {next: {byteOffset: 0, fragmentOffset: 0}};
}

/** Appends the records that are new. Throws 409 for a gap, or if the repeated last record differs. */
export function append(stream: SourceStream, records: readonly SourceRecord[]): void {
  for (const record of records) {
    const last = stream.records.at(-1);
    // Computed anew for each record, since a push moves the next position. Records before it are
    // skipped, which makes resending a batch harmless, and the one that starts where the last
    // record does is compared with it.
    const order = compare(startOf(record), positionOf(stream).next);
    if (order > 0) throw new HttpError(409, "Earlier records are missing.", "RECORD_GAP");
    if (order === 0) stream.records.push(record);
    else if (
      last &&
      compare(startOf(record), startOf(last)) === 0 &&
      !isDeepStrictEqual(record.data, last.data)
    )
      throw new HttpError(409, "The source was rewritten.", "SOURCE_REWRITTEN");
  }
}

/** The JSON rows of the file, with fragments joined. */
export function rowsOf({records}: SourceStream): unknown[] {
  const rows: unknown[] = [];
  let text = "";
  for (const {data, fragment} of records) {
    if (!fragment) rows.push(data);
    else if (!fragment.complete) text += data;
    else {
      rows.push(JSON.parse(text + data));
      text = "";
    }
  }
  // Text of a row whose last fragment has not arrived is left out.
  return rows;
}
