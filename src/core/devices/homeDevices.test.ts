import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { linkedHome, pairedDevice } from '../../../test/standins/linkedDevice.ts';
import { RecordFile } from '../common/recordFile.ts';
import { DeviceLink } from './deviceLink.ts';
import { HomeDevices, seenSchema } from './homeDevices.ts';

test('a computer that hands over nothing keeps itself on the list only until the captain says so', async (t) => {
  const world = await linkedHome(t);
  const { deviceId } = await pairedDevice(world);
  const link = new DeviceLink();
  link.connect(world.home);
  const devices = new HomeDevices({
    ...{ pairing: world.devices, link, now: Date.now, emit: () => {}, broadcastEvent: () => {} },
    seen: new RecordFile(join(world.folder, 'seen.json'), seenSchema, {}),
    dropMs: { asked: 20, forced: 20 },
  });
  devices.beforeDrop(() => new Promise(() => {}));
  await assert.rejects(devices.remove(deviceId), /A view still hasn't handed over its work/);
  assert.equal(devices.list().length, 1);
  await devices.remove(deviceId, { isForced: true });
  assert.deepEqual(devices.list(), []);
});
