/*
 * Checks how a computer reading becomes room for runs, and how the sampler measures over time. The
 * sampler gets a made-up clock, processor counters and memory, so hours pass at once and each idle
 * share is exact.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ComputerResourceReading } from '../../shared/records/resources.ts';
import { ComputerSampler } from './computerSampler.ts';
import { memoryMarginBytes, resourceCapacity } from './resourceCapacity.ts';

const GIB = 1024 ** 3;

test('what is free is what runs may take, less a margin', () => {
  const reading = (totalBytes: number, memoryUsedBytes?: number): ComputerResourceReading => ({
    status: 'fresh',
    ageMs: 0,
    ...(memoryUsedBytes !== undefined && { memoryUsedBytes }),
    observation: {
      status: 'sampled',
      ...{ epoch: 'e', sequence: 1, sampleMs: 1_000 },
      ...{ cpu: { logicalCpus: 10, idleFraction: 0.5 }, memory: { totalBytes } },
    },
  });
  // Of 10 processors half are idle, and 4 of those 5 are granted. Of the 2 GiB free, 1.2 GiB
  // remain after a margin of 0.8 GiB.
  assert.deepEqual(resourceCapacity(reading(8 * GIB, 6 * GIB)), { cpu: 4, memoryBytes: 1_288_490_188 });
  assert.equal(resourceCapacity(reading(8 * GIB, 8 * GIB))?.memoryBytes, 0);
  assert.equal(resourceCapacity(reading(8 * GIB)), null);
  assert.equal(resourceCapacity({ status: 'unknown', reason: 'out-of-reach' }), null);
  assert.equal(memoryMarginBytes(4 * GIB), 512 * 1024 ** 2);
});

test('a reading tells of now, also after hours in which nobody asked', async () => {
  let [now, busy, idle, free] = [0, 0, 0, 8 * GIB];
  const pass = (ms: number, busyShare: number) => {
    now += ms;
    busy += ms * busyShare;
    idle += ms * (1 - busyShare);
  };
  const waits: number[] = [];
  const sampler = new ComputerSampler({
    cpus: () => [{ times: { user: busy, nice: 0, sys: 0, idle, irq: 0 } }],
    ...{ totalBytes: () => 10 * GIB, availableBytes: () => free, now: () => now },
    // Waiting moves the clock itself at 75% busy, so a sample that has to wait finds 0.25 idle.
    wait: async (ms) => {
      waits.push(ms);
      pass(ms, 0.75);
    },
  });
  const read = async () => {
    const reading = await sampler.read();
    assert.ok(reading.status === 'fresh');
    const { cpu, memory, sequence } = reading.observation;
    return [sequence, cpu.idleFraction, memory.memoryPressure];
  };
  // Both calls share one pending sample, hence the same sequence number.
  assert.deepEqual(await Promise.all([read(), read()]), [
    [1, 0.25, 'normal'],
    [1, 0.25, 'normal'],
  ]);
  pass(6_000, 0.5);
  free = 0.9 * GIB;
  assert.deepEqual(await read(), [2, 0.5, 'warning']);
  // The second read measured against the look kept from the first, so it needed no wait.
  assert.equal(waits.length, 1);
  // Measured across this idle hour the share would be near 1; 0.25 shows that a new pair of looks
  // was taken.
  pass(3_600_000, 0);
  free = 0.4 * GIB;
  assert.deepEqual(await read(), [3, 0.25, 'critical']);
});
