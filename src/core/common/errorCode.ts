/** What the system calls a failure, such as "ENOENT"; nothing for a failure of another kind. */
export function errorCode(error: unknown): unknown {
  return error instanceof Error && 'code' in error ? error.code : undefined;
}
