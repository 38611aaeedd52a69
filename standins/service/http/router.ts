import type {IncomingMessage, ServerResponse} from "node:http";
import type {z} from "zod";

/** Thrown by routes; sent as `{error, code?}` with its status. */
export class HttpError extends Error {
  readonly status: number;
  readonly code: string | undefined;

  constructor(status: number, message: string, code?: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

export interface RequestContext {
  readonly method: string;
  /** The raw path and query, including "/api". */
  readonly path: string;
  readonly query: URLSearchParams;
  readonly request: IncomingMessage;
  /** For streaming. Once a route has sent headers here, its return value is ignored. */
  readonly response: ServerResponse;
  header(name: string): string | undefined;
  bytes(): Promise<Buffer>;
  /** Adds a body that was not plain JSON to the request log. */
  recordBody(body: unknown): void;
  /** Parses the JSON body. Throws 400 unless it matches the schema. */
  body<Schema extends z.ZodType>(schema: Schema): Promise<z.infer<Schema>>;
}

/**
 * Receives the path parameters in order. The return value is sent as JSON with `response.statusCode`;
 * undefined becomes a 204, and a Buffer is sent as it is.
 */
export type Handler = (ctx: RequestContext, ...params: string[]) => unknown;

interface Route {
  readonly method: string;
  readonly pattern: RegExp;
  readonly handler: Handler;
}

export interface Match {
  readonly handler: Handler;
  readonly params: string[];
}

export type Router = ReturnType<typeof createRouter>;

/** Routes under /api. Each ":name" in a path such as "/rooms/:room/open" matches one segment. */
export function createRouter() {
  const routes: Route[] = [];

  const add = (method: string) => (path: string, handler: Handler) => {
    const pattern = new RegExp(`^/api${path.replaceAll(/:\w+/g, "([^/]+)")}$`);
    routes.push({method, pattern, handler});
  };

  return {
    get: add("GET"),
    post: add("POST"),
    put: add("PUT"),
    patch: add("PATCH"),
    delete: add("DELETE"),

    find(method: string, pathname: string): Match {
      const matching = routes.filter(route => route.pattern.test(pathname));
      const route = matching.find(candidate => candidate.method === method);
      if (!route)
        throw matching.length > 0
          ? new HttpError(405, "This address does not take that kind of request.")
          : new HttpError(404, "The service has nothing at this address.");
      const [, ...params] = route.pattern.exec(pathname) ?? [];
      return {handler: route.handler, params: params.map(decodeParam)};
    },
  };
}

function decodeParam(param: string): string {
  try {
    return decodeURIComponent(param);
  } catch {
    throw new HttpError(400, "The address is not encoded correctly.");
  }
}
