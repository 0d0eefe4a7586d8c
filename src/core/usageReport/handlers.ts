/*
 * Answers three dispatcher channels from one `UsageConnection`; a removal is answered with `OK`
 * only after it has finished.
 */
import { handlers, OK } from '../dispatcher/handlers.ts';
import type { UsageConnection } from './usageConnection.ts';

export function usageConnectionHandlers(connection: UsageConnection) {
  return handlers({
    'amx:usage:connection:get': () => connection.view(),
    'amx:usage:connection:save': (wanted) => connection.save(wanted),
    'amx:usage:connection:remove': async () => {
      await connection.remove();
      return OK;
    },
  });
}
