/*
 * Sets up the two ends of a device link for tests: a home connection with its pairing on a free
 * port, and the link that a paired device opens to it. A test first makes the home, then pairs a
 * device for its grant, then starts the device's end with that grant. Both ends write what reaches
 * them into plain arrays, and both are closed after the test. Options come after the defaults, so
 * an own callback takes the place of the one that records.
 */
import { networkInterfaces } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { claimLink } from '../../src/core/connection/claimLink.ts';
import { HomeConnection, type HomeConnectionOptions } from '../../src/core/connection/homeConnection.ts';
import { HomeLink, type HomeLinkOptions, type LinkPush } from '../../src/core/connection/homeLink.ts';
import { DevicePairing } from '../../src/core/devices/devicePairing.ts';
import { createCoreEventBus } from '../../src/core/events.ts';
import type { DeviceGrant, DeviceKind } from '../../src/shared/records/device.ts';
import { freePort } from './freePort.ts';
import { testFolder } from './testCore.ts';

/** A home's end of the link on loopback, over a core that the test plays. */
export async function linkedHome(t: TestContext, options: Partial<HomeConnectionOptions> = {}) {
  const folder = join(testFolder(t), 'devices');
  const problems: string[] = [];
  // A test moves the home's time by setting "ahead" in milliseconds. Timers set through schedule
  // still run in real time.
  const clock = { ahead: 0 };
  const now = () => Date.now() + clock.ahead;
  const devices = new DevicePairing({
    ...{ dir: folder, now, ownUid: 0, port: await freePort() },
    onProblem: (line) => problems.push(line),
    // The pairing sees the machine's real network interfaces only when the test gives addresses of
    // its own.
    interfaces: () => (options.addresses ? networkInterfaces() : {}),
    schedule: (ms, run) => {
      // Without unref, a timer that is still waiting would keep the test process alive.
      const timer = setTimeout(run, ms).unref();
      return () => clearTimeout(timer);
    },
  });
  const events = createCoreEventBus();
  const asked: (readonly [string, readonly unknown[], unknown])[] = [];
  const home = new HomeConnection({
    ...{ events, devices, now, name: () => 'Studio' },
    onProblem: (line) => problems.push(line),
    addresses: () => [],
    leave: async (deviceId) => void devices.remove(deviceId),
    dispatch: async (channel, args, actor) => {
      asked.push([channel, args, actor]);
      return { ok: true };
    },
    ...options,
  });
  t.after(() => home.close());
  return { home, devices, events, asked, problems, clock, folder };
}

export type LinkedHome = Awaited<ReturnType<typeof linkedHome>>;

/** Pairs a device of that kind with the home. */
export async function pairedDevice(
  { home, devices }: LinkedHome,
  kind: DeviceKind = 'view',
): Promise<DeviceGrant> {
  const { link } = devices.invite({ kind });
  // The invitation may set the home to work, so the claim is made only once that has settled.
  await home.settled();
  return claimLink(link, { kind, name: `A ${kind}`, window: true });
}

/** The device's end, with what it heard. */
export function linkedDevice(t: TestContext, grant: DeviceGrant, options: Partial<HomeLinkOptions> = {}) {
  const pushes: LinkPush[] = [];
  const caughtUp: string[] = [];
  // Only a grant of the kind "work" links as "work"; any other kind links as a view. The short
  // retry keeps tests of a lost line quick.
  const link = new HomeLink({
    ...{ grant, as: grant.kind === 'work' ? 'work' : 'view', now: Date.now, retryMs: [20] },
    onPush: (push) => pushes.push(push),
    onCatchUp: (how) => caughtUp.push(how),
    ...options,
  });
  t.after(() => link.close());
  link.start();
  return { link, pushes, caughtUp };
}
