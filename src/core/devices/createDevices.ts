/*
 * Builds the services for the devices of one home, connects them and hands them to the caller. A
 * device that joins goes from pairing into the home's device service, which also gets the link.
 * Pairing and the record of seen devices share one folder, while changes in the nearby search go
 * out as events. Teardown is put on the caller's stack and runs when that closes.
 */
import { networkInterfaces, userInfo } from 'node:os';
import { join } from 'node:path';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { dataPath } from '../common/dataFolder.ts';
import { RecordFile } from '../common/recordFile.ts';
import { ownNetworkNames } from '../connection/ownName.ts';
import type { CoreEventBus } from '../events.ts';
import type { HostCapabilities } from '../host.ts';
import { DeviceLink } from './deviceLink.ts';
import { DevicePairing } from './devicePairing.ts';
import { HomeDevices, seenSchema } from './homeDevices.ts';
import { discoveryRunOf } from './nearby/discoveryRun.ts';
import { NearbyMacs } from './nearby/nearbyMacs.ts';

export interface DevicesGround {
  readonly host: Pick<HostCapabilities, 'app'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly closing: AsyncDisposableStack;
}

/** The devices that belong to this home, and the way to them. */
export function createDevices({ host, ticker, events, broadcastEvent, closing }: DevicesGround) {
  const dir = dataPath(host.app.userDataDir, 'devices');
  const link = new DeviceLink();
  const pairing: DevicePairing = new DevicePairing({
    dir,
    onProblem: (line) => console.error(`[devices] ${line}`),
    interfaces: networkInterfaces,
    ownUid: process.getuid?.(),
    now: ticker.now,
    schedule: later,
    // `devices` is declared further down: that holds because pairing calls this during a claim,
    // never in its constructor.
    onJoined: (device, from) => devices.joined(device, from),
  });
  closing.defer(() => pairing.dispose());
  const devices = new HomeDevices({
    ...{ pairing, link, emit: events.emit, broadcastEvent, now: ticker.now },
    seen: new RecordFile(join(dir, 'seen.json'), seenSchema, {}),
  });
  const program = host.app.platform === 'darwin' ? 'dns-sd' : 'avahi-browse';
  const nearbyMacs = new NearbyMacs({
    ...{ program, run: discoveryRunOf(program), ownNames: ownNetworkNames, user: accountName() },
    changed: (view) => events.emit('amx:devices:nearby', view),
    later,
  });
  // The stack unwinds in reverse, so this runs before pairing stops its link timers. `void` keeps
  // closing from waiting for the result.
  closing.defer(() => void nearbyMacs.ask(false));
  return { devicePairing: pairing, deviceLink: link, devices, nearbyMacs };
}

/** Nothing where the system knows the account by its number alone. */
function accountName(): string {
  try {
    return userInfo().username;
  } catch {
    return '';
  }
}

/**
 * A pending timer, such as a link's expiry, doesn't keep the process alive. Calling it off after
 * it ran does nothing.
 */
function later(ms: number, run: () => void): () => void {
  const timer = setTimeout(run, ms).unref();
  return () => clearTimeout(timer);
}
