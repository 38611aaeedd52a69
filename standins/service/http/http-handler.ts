import type {IncomingMessage, ServerResponse} from "node:http";
import type {z} from "zod";
import type {RecordedRequest, RequestLog} from "./request-log.ts";
import {type Call, Refusal, type Router} from "./router.ts";

/** The pages that may call the service from another origin: the desktop program's. */
export const PAGE_ORIGINS: readonly string[] = ["kivoapp://app", "https://app.kivoapp"];

const MAX_BODY_BYTES = 16 * 1024 * 1024;
const CROSS_ORIGIN_HEADERS = {
  "Access-Control-Allow-Methods": "GET, POST, PUT, PATCH, DELETE",
  "Access-Control-Allow-Headers":
    "Accept, Authorization, Content-Encoding, Content-Type, x-tobble-generation-capability",
  "Access-Control-Expose-Headers": "Content-Disposition, Retry-After",
};

export interface HttpHandlerOptions {
  readonly routes: Router;
  readonly log: RequestLog;
  /** The service's own origin. */
  readonly address: () => string;
  /** Answers whatever lies outside /api. */
  readonly servePage: (request: IncomingMessage, response: ServerResponse) => Promise<void>;
}

/** Answers every request that is not a socket's: origins, then the route, then its answer or refusal as JSON. */
export function createHttpHandler({routes, log, address, servePage}: HttpHandlerOptions) {
  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const path = request.url ?? "/";
    const method = request.method ?? "GET";
    const record: RecordedRequest = {method, path, headers: request.headers};
    try {
      if (!path.startsWith("/api/")) return await servePage(request, response);
      allowOrigin(request, response, address());
      if (method === "OPTIONS") return answer(response, 204);
      log.record(record);
      const disturbance = await log.disturbanceFor(record);
      if (disturbance?.breakOff === "before") return void request.socket.destroy();
      if (disturbance?.answer) {
        record.status = disturbance.answer.status;
        return answer(response, disturbance.answer.status, disturbance.answer.body);
      }
      const {pathname, searchParams} = new URL(path, address());
      const {handler, parts} = routes.find(method, pathname);
      const result = await handler(createCall(request, response, record, searchParams), ...parts);
      if (disturbance?.breakOff === "after") return void request.socket.destroy();
      if (!response.headersSent) answer(response, result === undefined ? 204 : response.statusCode, result);
      record.status = response.statusCode;
    } catch (error) {
      // The client went away: there is nobody to answer.
      if (request.socket.destroyed) return;
      const {status, body} = refusalFor(error);
      record.status = status;
      if (response.headersSent) response.destroy();
      else answer(response, status, body);
    }
  };
}

function allowOrigin(request: IncomingMessage, response: ServerResponse, own: string): void {
  const origin = request.headers.origin;
  if (origin === undefined || origin === own) return;
  if (!PAGE_ORIGINS.includes(origin)) throw new Refusal(403, "This page may not use the service.");
  response.setHeader("Access-Control-Allow-Origin", origin);
  response.setHeader("Vary", "Origin");
  for (const [name, value] of Object.entries(CROSS_ORIGIN_HEADERS)) response.setHeader(name, value);
}

function createCall(
  request: IncomingMessage,
  response: ServerResponse,
  record: RecordedRequest,
  query: URLSearchParams,
): Call {
  const header = (name: string) => {
    const value = request.headers[name];
    return Array.isArray(value) ? value.join(", ") : value;
  };
  const bytes = () => readAll(request);
  return {
    method: record.method,
    path: record.path,
    query,
    request,
    response,
    header,
    bytes,
    note(body) {
      record.body = body;
    },
    async body<Schema extends z.ZodType>(schema: Schema): Promise<z.infer<Schema>> {
      if (header("content-type")?.split(";")[0] !== "application/json")
        throw new Refusal(415, "This request takes a JSON body.");
      record.body = parseJson(await bytes());
      return checkBody(schema, record.body);
    },
  };
}

async function readAll(request: IncomingMessage): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let size = 0;
  // Leaving early must not end the connection on which the refusal is to be sent.
  for await (const piece of request.iterator({destroyOnReturn: false})) {
    size += piece.length;
    if (size > MAX_BODY_BYTES) throw new Refusal(413, "This request is too large.");
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}

export function parseJson(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(new TextDecoder("utf-8", {fatal: true}).decode(bytes));
  } catch {
    throw new Refusal(400, "The request's body is not JSON.");
  }
}

export function checkBody<Schema extends z.ZodType>(schema: Schema, body: unknown): z.infer<Schema> {
  const checked = schema.safeParse(body);
  if (checked.success) return checked.data;
  const [issue] = checked.error.issues;
  throw new Refusal(400, `The request is not valid: ${issue?.path.join(".") || "body"}: ${issue?.message}`);
}

function refusalFor(error: unknown): {status: number; body: unknown} {
  if (error instanceof Refusal) return {status: error.status, body: {error: error.message, code: error.code}};
  console.error("The stand-in service failed:", error);
  return {status: 500, body: {error: "The service failed. Try again."}};
}

function answer(response: ServerResponse, status: number, body?: unknown): void {
  if (body === undefined) {
    response.writeHead(status).end();
    return;
  }
  response.writeHead(status, {"Content-Type": "application/json; charset=utf-8"}).end(JSON.stringify(body));
}
