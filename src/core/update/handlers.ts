/*
 * Ties the update requests to one checker and passes its answers on as they are; only opening the
 * release page answers OK, once that is done.
 */
import { handlers, OK } from '../dispatcher/handlers.ts';
import type { UpdateChecker } from './updateChecker.ts';

export function updateHandlers(checker: UpdateChecker) {
  return handlers({
    'amx:update:status': () => checker.getStatus(),
    'amx:update:check': () => checker.checkNow(),
    'amx:update:channel': (channel) => checker.setChannel(channel),
    'amx:update:install': () => checker.install(),
    'amx:update:later': () => checker.later(),
    'amx:update:open-release': async () => {
      await checker.openReleasePage();
      return OK;
    },
  });
}
