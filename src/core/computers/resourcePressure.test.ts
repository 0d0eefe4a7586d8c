/*
 * Drives ResourcePressure with a clock set by hand and a real InboxStore on an in-memory database.
 * Each read hands one sample to observe and only then moves the clock on, so the times below
 * follow from the order of the reads. The inbox outlives the watch, and that is how a restart is
 * played.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MemoryPressure } from '../../shared/records/resources.ts';
import { openInMemoryDatabase } from '../storage/database.ts';
import { InboxStore } from '../storage/inbox/inboxStore.ts';
import { renderWake } from '../wakes/renderWake.ts';
import { ResourcePressure } from './resourcePressure.ts';

const MINUTE_MS = 60_000;

test('a computer that runs out of memory is told once as it begins, gets worse and ends, also over a restart', () => {
  let now = 13 * 60 * MINUTE_MS;
  const begun = now;
  const inbox = new InboxStore(openInMemoryDatabase(), () => now);
  const feed: string[] = [];
  const start = () =>
    new ResourcePressure({
      taskKey: (id) => id.toUpperCase(),
      leftBehind: () => undefined,
      notify: (wake) => inbox.enqueueWake('steerwright', wake, 'agent'),
      activity: ({ pressure, computerId }) => void feed.push(`${computerId} ${pressure}`),
      heard: (prefix) => inbox.told('', prefix),
      now: () => now,
    });
  let watch = start();
  const read = (memoryPressure: MemoryPressure, minutes = 1, computerId: string | null = null) => {
    watch.observe({
      computers: [
        {
          ...{
            computerId,
            label: 'Harbour',
            tasks: [{ taskId: 'a-1', processCount: 1, residentBytes: 2 ** 31 }],
          },
          reading: {
            ...{ status: 'fresh', ageMs: 0 },
            observation: {
              ...{ status: 'sampled', epoch: 'e', sequence: 1, sampleMs: 1 },
              ...{ cpu: { logicalCpus: 1, idleFraction: 1 }, memory: { totalBytes: 1, memoryPressure } },
            },
          },
        },
      ],
    });
    now += minutes * MINUTE_MS;
  };
  for (const pressure of ['normal', 'warning', 'critical', 'warning', 'critical'] as const) read(pressure);
  // The first read is normal and takes a minute, so the warning begins at begun plus one minute.
  // Going back to warning and to critical again adds no further name.
  const id = `memory-warning:home:${begun + MINUTE_MS}`;
  assert.deepEqual(inbox.told('', 'memory-warning:'), [id, `${id}:critical`]);
  assert.match(
    inbox.allFor('steerwright').map(renderWake).join(),
    /Harbour is running low on memory.*A-1 uses 2\.0 GB/,
  );
  read('warning', 1, 'other');
  now += 60 * MINUTE_MS;
  // The new watch knows both open warnings from the inbox alone and counts their 30 minutes from
  // now.
  watch = start();
  read('warning', 0);
  read('critical', 20);
  // Only 20 minutes have passed since the last critical reading, so this ends nothing; the next
  // read comes at exactly 30 and does.
  read('normal', 10);
  assert.equal(feed.length, 3);
  read('normal');
  read('normal');
  assert.deepEqual(feed, ['null warning', 'null critical', 'other warning', 'null normal']);
});
