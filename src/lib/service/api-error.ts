/** An answer by which the service refused a request. A lost connection is a plain error instead. */
export class ApiError extends Error {
  readonly status: number;
  /** The service's own name for the refusal, where it gave one. */
  readonly code: string | undefined;

  constructor(message: string, status: number, code?: string) {
    super(message);
    this.name = "ApiError";
    this.status = status;
    this.code = code;
  }
}

/** The numeric `status` of a failure, or none. */
export function errorStatus(error: unknown): number | undefined {
  const status = typeof error === "object" && error !== null && "status" in error ? error.status : undefined;
  return typeof status === "number" ? status : undefined;
}

/** The token is refused. */
export const isTokenRefusal = (error: unknown): boolean =>
  error instanceof ApiError && (error.status === 401 || error.status === 403);

/** The account may not see the thing, or it is gone. */
export const isAccessRefusal = (error: unknown): boolean =>
  error instanceof ApiError && (error.status === 403 || error.status === 404);
