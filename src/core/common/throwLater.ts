import { errorCode } from './errorCode.ts';

/**
 * Lets a failure be heard that must not stop whoever met it. What comes only after the record was closed is none: the app
 * ends, and its next start looks at what was left.
 */
export function throwLater(error: unknown): void {
  if (isAfterEnd(error)) return;
  queueMicrotask(() => {
    throw error;
  });
}

function isAfterEnd(error: unknown): boolean {
  const isClosed =
    error instanceof Error && /statement has been finalized|database is not open/.test(error.message);
  return isClosed && errorCode(error) === 'ERR_INVALID_STATE';
}
