import {isDeepStrictEqual} from "node:util";
import {HttpError} from "./router.ts";

/** Applies each request id once. A repeat gets the first response; an id reused for other content gets a 400. */
export function createIdempotencyCache<Response>() {
  const applied = new Map<string, {readonly request: unknown; readonly response: Response}>();
  return (id: string, request: unknown, apply: () => Response): Response => {
    const entry = applied.get(id) ?? {request, response: apply()};
    if (!isDeepStrictEqual(entry.request, request))
      throw new HttpError(400, "This request id was already used for a different request.");
    applied.set(id, entry);
    return entry.response;
  };
}
