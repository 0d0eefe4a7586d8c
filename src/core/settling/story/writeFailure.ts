import { ForgeAllowanceSpent, ForgeError, ForgeWriteError } from '../../forge/failures.ts';

/** Whether a write to a code host certainly took no effect, so that it may be sent again. */
export function certainlyFailed(error: unknown): boolean {
  if (error instanceof ForgeWriteError) return error.outcome === 'failed';
  return error instanceof ForgeAllowanceSpent || (error instanceof ForgeError && error.beforeSend);
}
