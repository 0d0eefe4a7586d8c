/*
 * Checks that removing a device whose work never comes back is refused, and that a forced removal
 * cuts off both of its links.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { linkedDevice, linkedHome, pairedDevice } from '../../../test/standins/linkedDevice.ts';
import { PATIENCE_MS } from '../../../test/standins/patience.ts';
import { RecordFile } from '../common/recordFile.ts';
import { DeviceLink } from './deviceLink.ts';
import { HomeDevices, seenSchema } from './homeDevices.ts';

async function until(look: () => unknown): Promise<void> {
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await sleep(5)) if (look()) return;
  throw new Error(`It never came: ${look}`);
}

test('a computer that hands over nothing controls nothing meanwhile, and goes once the captain says so', async (t) => {
  const world = await linkedHome(t);
  const grant = await pairedDevice(world, 'mac');
  const { deviceId } = grant;
  const link = new DeviceLink();
  link.connect(world.home);
  const devices = new HomeDevices({
    ...{ pairing: world.devices, link, now: Date.now, emit: () => {}, broadcastEvent: () => {} },
    seen: new RecordFile(join(world.folder, 'seen.json'), seenSchema, {}),
    dropMs: { asked: 100, forced: 100 },
  });
  const view = linkedDevice(t, grant).link;
  const work = linkedDevice(t, grant, { as: 'work' }).link;
  await until(() => link.viewInReach(deviceId) && link.inReach(deviceId));
  // Never settles, so each removal waits out its 100 ms from `dropMs`.
  devices.beforeDrop(() => new Promise(() => {}));

  // Not awaited yet: the checks below look at the time in which the removal still waits, when the
  // view is held off and the work link stays in reach.
  const refused = assert.rejects(devices.remove(deviceId), /A mac still hasn't handed over its work/);
  await until(() => view.state().contact !== 'in-reach');
  assert.deepEqual([link.viewInReach(deviceId), link.inReach(deviceId)], [false, true]);
  await refused;
  // A refused removal lets the views back in.
  await until(() => view.state().contact === 'in-reach');

  // By force the wait only delays the removal: when the 100 ms are over, the device goes all the
  // same.
  await devices.remove(deviceId, { isForced: true });
  assert.deepEqual(devices.list(), []);
  await until(() => view.state().removed && work.state().removed);
  await until(() => world.home.listening().length === 0);
});
