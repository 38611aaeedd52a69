/** The message of the TypeError that every network failure is normalized to. */
export const CONNECTION_LOST = "Failed to fetch";

/** A non-2xx response from the service. Network failures and timeouts are plain errors. */
export class ApiError extends Error {
  readonly status: number;
  /** The service's error code, if the response had one. */
  readonly code: string | undefined;

  constructor(message: string, status: number, code?: string) {
    super(message);
    this.name = "ApiError";
    this.status = status;
    this.code = code;
  }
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
