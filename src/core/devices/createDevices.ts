import { networkInterfaces } from 'node:os';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { dataPath } from '../common/dataFolder.ts';
import type { CoreEventBus } from '../events.ts';
import type { HostCapabilities } from '../host.ts';
import { DeviceLink } from './deviceLink.ts';
import { DevicePairing } from './devicePairing.ts';
import { HomeDevices } from './homeDevices.ts';

export interface DevicesGround {
  readonly host: Pick<HostCapabilities, 'app'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly closing: AsyncDisposableStack;
}

/** The devices that belong to this home, and the way to them. */
export function createDevices({ host, ticker, events, broadcastEvent, closing }: DevicesGround) {
  const link = new DeviceLink();
  const pairing: DevicePairing = new DevicePairing({
    dir: dataPath(host.app.userDataDir, 'devices'),
    onProblem: (line) => console.error(`[devices] ${line}`),
    interfaces: networkInterfaces,
    ownUid: process.getuid?.(),
    now: ticker.now,
    schedule: (ms, run) => {
      const timer = setTimeout(run, ms).unref();
      return () => clearTimeout(timer);
    },
    onJoined: (device, from) => devices.joined(device, from),
  });
  closing.defer(() => pairing.dispose());
  const devices = new HomeDevices({ pairing, link, emit: events.emit, broadcastEvent, now: ticker.now });
  return { devicePairing: pairing, deviceLink: link, devices };
}
