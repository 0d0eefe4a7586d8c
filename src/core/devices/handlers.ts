import { handlers, OK } from '../dispatcher/handlers.ts';
import type { HomeDevices } from './homeDevices.ts';

export function deviceHandlers(devices: HomeDevices) {
  return handlers({
    'amx:devices:list': () => devices.list(),
    'amx:devices:invite': (request) => devices.invite(request),
    'amx:devices:stop-invite': (id) => {
      devices.stopInvite(id);
      return OK;
    },
    'amx:devices:remove': (id) => devices.remove(id),
  });
}
