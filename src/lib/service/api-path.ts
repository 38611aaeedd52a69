/**
 * Builds a request path, percent-encoding every interpolated value:
 * apiPath`/rooms/${roomId}/files?path=${path}`.
 */
export function apiPath(literals: TemplateStringsArray, ...values: readonly (string | number)[]): string {
  // encodeURIComponent throws on a lone surrogate.
  return String.raw(
    {raw: literals},
    ...values.map(value => encodeURIComponent(String(value).toWellFormed())),
  );
}

/** URL parsing resolves "." and ".." even when percent-encoded, so such a segment would reach another route. */
export const hasDotSegment = (path: string): boolean => /^[^?]*\/(?:\.|%2e){1,2}(?:[/?]|$)/i.test(path);
