/*
 * Maps the sharing settings channels onto the service, one call each. The arrow functions keep the
 * service as receiver, which its private fields need.
 */
import { handlers } from '../dispatcher/handlers.ts';
import type { SharingService } from './sharingService.ts';

export function sharingHandlers(sharing: SharingService) {
  return handlers({
    'amx:settings:sharing:get': () => sharing.get(),
    'amx:settings:sharing:set': (name, enabled) => sharing.setSwitch(name, enabled),
    'amx:settings:sharing:preview': () => sharing.preview(),
    'amx:settings:sharing:viewed': () => sharing.markViewed(),
    'amx:settings:sharing:answer': (answer) => sharing.answerAsk(answer),
  });
}
