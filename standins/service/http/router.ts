import type {IncomingMessage, ServerResponse} from "node:http";
import type {z} from "zod";

/** The service says no: answered as {error, code?} with its status. */
export class Refusal extends Error {
  readonly status: number;
  readonly code: string | undefined;

  constructor(status: number, message: string, code?: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

/** One request as a route sees it. */
export interface Call {
  readonly method: string;
  /** The path with its query as the client wrote it, "/api" included. */
  readonly path: string;
  readonly query: URLSearchParams;
  readonly request: IncomingMessage;
  /** A route that writes here itself, as a stream does, answers nothing else. */
  readonly response: ServerResponse;
  header(name: string): string | undefined;
  bytes(): Promise<Buffer>;
  /** Notes a body that did not come as plain JSON, for tests that look at what was sent. */
  note(body: unknown): void;
  /** The JSON body, refused with 400 unless it has exactly the form that is asked for. */
  body<Schema extends z.ZodType>(schema: Schema): Promise<z.infer<Schema>>;
}

/**
 * Gets the call and the path's variable parts in order. What it returns is sent as JSON, with the response's status
 * code where it set one; nothing is a 204.
 */
export type Handler = (call: Call, ...parts: string[]) => unknown;

interface Route {
  readonly method: string;
  readonly pattern: RegExp;
  readonly handler: Handler;
}

export interface Match {
  readonly handler: Handler;
  readonly parts: string[];
}

export type Router = ReturnType<typeof createRouter>;

/** Routes below /api. In a path such as "/rooms/:room/open" each ":name" stands for one part. */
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
      const fitting = routes.filter(route => route.pattern.test(pathname));
      const route = fitting.find(candidate => candidate.method === method);
      if (!route)
        throw fitting.length > 0
          ? new Refusal(405, "This address does not take that kind of request.")
          : new Refusal(404, "The service has nothing at this address.");
      const [, ...parts] = route.pattern.exec(pathname) ?? [];
      return {handler: route.handler, parts: parts.map(decodePart)};
    },
  };
}

function decodePart(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    throw new Refusal(400, "The address is not encoded correctly.");
  }
}
