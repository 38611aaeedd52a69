export interface ServiceRequest {
  readonly fetch: typeof globalThis.fetch;
  readonly token: string;
  /** Default: POST if there is a body, otherwise GET. */
  readonly method?: "DELETE";
  /** Sent as JSON. */
  readonly body?: unknown;
  /** Default: the JSON content type. */
  readonly headers?: Readonly<Record<string, string>>;
  /** Also covers reading the response's body. */
  readonly timeoutMs: number;
  readonly signal?: AbortSignal;
}

export const JSON_CONTENT = {"Content-Type": "application/json"} as const;

/** Sends a request with a bearer token. A redirect fails it, so that the token never reaches another origin. */
export function requestService(
  url: string,
  {fetch, token, method, body, headers = JSON_CONTENT, timeoutMs, signal}: ServiceRequest,
): Promise<Response> {
  const timeout = AbortSignal.timeout(timeoutMs);
  return fetch(url, {
    method: method ?? (body === undefined ? "GET" : "POST"),
    headers: {Authorization: `Bearer ${token}`, ...headers},
    body: JSON.stringify(body),
    redirect: "error",
    signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
  });
}
