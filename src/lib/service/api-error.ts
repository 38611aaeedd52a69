/** The message of the TypeError that every network failure is normalized to. */
export const CONNECTION_LOST = "Failed to fetch";

/** A non-2xx response from the service. Network failures and timeouts are plain errors. */
export class ApiError extends Error {
  readonly status: number;
  /** The service's error code, if the response had one. */
  readonly code: string | undefined;
  /** The response's Retry-After header. */
  readonly retryAfterMs: number | undefined;

  constructor(message: string, status: number, code?: string, retryAfterMs?: number) {
    super(message);
    this.name = "ApiError";
    this.status = status;
    this.code = code;
    this.retryAfterMs = retryAfterMs;
  }
}

/** Converts a Retry-After header, in seconds or as an HTTP date, to milliseconds from now. */
export function parseRetryAfter(header: string | null): number | undefined {
  if (!header) return undefined;
  const seconds = Number(header);
  if (!Number.isNaN(seconds)) return seconds >= 0 ? seconds * 1000 : undefined;
  const date = Date.parse(header);
  return Number.isNaN(date) ? undefined : Math.max(0, date - Date.now());
}

/** The HTTP status of a failure, if it has one. */
export function errorStatus(error: unknown): number | undefined {
  const status = typeof error === "object" && error !== null && "status" in error ? error.status : undefined;
  return typeof status === "number" ? status : undefined;
}

/** The service rejected the token. */
export const isTokenRefusal = (error: unknown): boolean =>
  error instanceof ApiError && (error.status === 401 || error.status === 403);

/** The account has no access to the resource, or it no longer exists. */
export const isAccessRefusal = (error: unknown): boolean =>
  error instanceof ApiError && (error.status === 403 || error.status === 404);
