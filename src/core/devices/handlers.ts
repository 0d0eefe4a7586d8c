/*
 * Ties the requests about devices to the home's devices and to the look around nearby; a removal
 * is forced only when its second argument is exactly 'now'.
 */
import { handlers, OK } from '../dispatcher/handlers.ts';
import type { HomeDevices } from './homeDevices.ts';
import type { NearbyMacs } from './nearby/nearbyMacs.ts';

export function deviceHandlers(devices: HomeDevices, nearby: NearbyMacs) {
  return handlers({
    'amx:devices:nearby': (on) => nearby.ask(on),
    'amx:devices:list': () => devices.list(),
    'amx:devices:invite': (request) => devices.invite(request),
    'amx:devices:stop-invite': (id) => {
      devices.stopInvite(id);
      return OK;
    },
    'amx:devices:remove': (id, when) => devices.remove(id, { isForced: when === 'now' }),
  });
}
