import {createHmac, timingSafeEqual} from "node:crypto";
import type {AgentTool, HistoryArchiveErrorCode} from "#shared/bridge/transcripts.ts";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {isRow, parseRow} from "../json-rows.ts";
import {refuseArchive} from "./archive-errors.ts";
import type {IdentifiedSource} from "./identified-source.ts";

/** A folder on the listing's traversal stack. */
export interface HistoryArchiveListFrame {
  readonly tool: AgentTool;
  /** Relative to the tool's root; empty for the root itself. */
  readonly relative: string;
  readonly depth: number;
  /** The folder's stamp when this listing first read it. */
  readonly stamp?: string;
  /** The last entry visited. */
  readonly after?: string;
}

interface Common {
  readonly version: 1;
  readonly scope: string;
  /** Epoch milliseconds. Every token issued by the listing expires at the same time. */
  readonly expires: number;
}

export interface ListCursor extends Common {
  readonly kind: "list";
  /** The last frame is visited first. */
  readonly stack: readonly HistoryArchiveListFrame[];
}

/** Lines 2 up to `end` of a forked session repeat the history of its parent. */
export interface InheritedLines {
  readonly parent: string;
  readonly end: number;
}

export interface SourceReference extends Common, Omit<IdentifiedSource, "agent"> {
  readonly kind: "source";
  readonly inherited?: InheritedLines;
}

export interface ReadCursor extends Common {
  readonly kind: "read";
  readonly sourceId: string;
  readonly revision: string;
  /** Byte offset of the next line. */
  readonly offset: number;
  readonly line: number;
  /** Whether this read has omitted anything so far. */
  readonly incomplete?: boolean;
  readonly fragmentOffset?: number;
  /** When resuming: lines before this offset are only validated. Also the position within the record there. */
  readonly resumeUntil?: number;
  readonly resumeFragment?: number;
  /** Skips the unrepresentable line at `offset`. */
  readonly skipRecord?: boolean;
  readonly skipCode?: HistoryArchiveErrorCode;
  readonly recordStart?: number;
}

/** The signing key, scope and current time for one call. */
export interface TokenScope {
  readonly key: Uint8Array;
  readonly scope: string;
  readonly now: number;
}

type TokenBody = ListCursor | SourceReference | ReadCursor;

const TOKEN = /^[A-Za-z0-9_-]+\.[A-Za-z0-9_-]{43}$/;
const MAX_TOKEN_CHARS = 20_000;

/** A token is valid for one account, checkout id and folder. */
export function scopeOf(ownerScope: string, checkoutId: string, checkout: string): string {
  return sha256Hex(JSON.stringify([ownerScope, checkoutId, checkout]));
}

export function sign(body: TokenBody, key: Uint8Array): string {
  const text = Buffer.from(JSON.stringify(body)).toString("base64url");
  return `${text}.${signature(text, key).toString("base64url")}`;
}

/** Verifies a token's signature and scope and returns its body, whose fields can then be trusted. */
export function decode<Kind extends TokenBody["kind"]>(
  token: unknown,
  kind: Kind,
  {key, scope, now}: TokenScope,
): TokenOf<Kind> {
  if (typeof token !== "string" || token.length > MAX_TOKEN_CHARS || !TOKEN.test(token))
    refuseArchive("INVALID_CURSOR");
  const [text = "", signed = ""] = token.split(".");
  if (!timingSafeEqual(signature(text, key), Buffer.from(signed, "base64url")))
    refuseArchive("INVALID_CURSOR");
  const body = parseRow(Buffer.from(text, "base64url").toString());
  if (!isTokenOf(body, kind) || body.scope !== scope) refuseArchive("INVALID_CURSOR");
  if (now >= body.expires) refuseArchive("CURSOR_EXPIRED");
  return body;
}

type TokenOf<Kind> = Extract<TokenBody, {readonly kind: Kind}>;

function isTokenOf<Kind extends TokenBody["kind"]>(body: unknown, kind: Kind): body is TokenOf<Kind> {
  return isRow(body) && body.version === 1 && body.kind === kind && Number.isSafeInteger(body.expires);
}

function signature(text: string, key: Uint8Array): Buffer {
  return createHmac("sha256", key).update(text).digest();
}
