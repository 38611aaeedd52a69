/** The `code` of a Node system error, such as "ENOENT". */
export function errnoCode(error: unknown): string | undefined {
  return error instanceof Error && "code" in error && typeof error.code === "string" ? error.code : undefined;
}

/** Whether `error` is a system error with one of these codes. */
export function isErrno(error: unknown, ...codes: readonly string[]): boolean {
  const code = errnoCode(error);
  return code !== undefined && codes.includes(code);
}

/** Whether a write failed for lack of space. */
export const isDiskFull = (error: unknown): boolean => isErrno(error, "ENOSPC", "EDQUOT");

/** A short description for a log line: the system error's code, or else the message. */
export function errorReason(error: unknown): string {
  return errnoCode(error) ?? (error instanceof Error ? error.message : String(error));
}
