/*
 * Maps three request names to the purge and reset calls, and wraps the purge's bare count in an
 * object as its answer.
 */
import { handlers } from '../dispatcher/handlers.ts';
import type { ResetService } from './resetService.ts';

export interface ResetServices {
  readonly purgeTaskData: () => Promise<number>;
  readonly reset: Pick<ResetService, 'reset' | 'scope'>;
}

export function resetHandlers({ purgeTaskData, reset }: ResetServices) {
  return handlers({
    'amx:retention:purge': async () => ({ purgedTasks: await purgeTaskData() }),
    'amx:reset:scope': () => reset.scope(),
    'amx:reset:start': () => reset.reset(),
  });
}
