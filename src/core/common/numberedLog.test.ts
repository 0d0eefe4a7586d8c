/*
 * Takes the log through writing, dropping, a damaged end and reopening, then checks how it cuts
 * what it hands out. Each test has a file in a new folder, and a restart is played by building
 * another log on the same path.
 */
import assert from 'node:assert/strict';
import { appendFileSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { NumberedLog } from './numberedLog.ts';

const path = () => join(mkdtempSync(join(tmpdir(), 'log-')), 'events.log');
const told = (log: NumberedLog, after = 0) =>
  log.after(after, 1_000, 100).map(({ seq, text }) => [seq, JSON.parse(text)]);

test('values keep their numbers across restarts, a torn end and what went before them', async () => {
  const file = path();
  const first = new NumberedLog(file);
  assert.equal(first.append('a'), 1);
  assert.equal(first.append({ b: 'line\nbreak' }), 2);
  assert.deepEqual(told(first), [], 'nothing is told before it is on the disk');
  await first.save();
  first.append('c');
  // All three are asked for at once and run in turn: the first save writes "c", the drop rewrites
  // the file without "a", and the last save finds nothing left to do.
  await Promise.all([first.save(), first.drop(1), first.save()]);
  await first.close();
  // With no line feed behind it, this counts as torn and is left out; the next save then rewrites
  // the file whole instead of appending.
  appendFileSync(file, '"half a l');

  const second = new NumberedLog(file);
  assert.deepEqual([second.dropped, second.seq], [1, 3]);
  assert.deepEqual(told(second), [
    [2, { b: 'line\nbreak' }],
    [3, 'c'],
  ]);
  second.append('d');
  await second.close();
  const third = new NumberedLog(file);
  assert.deepEqual(told(third, 3), [[4, 'd']]);
  // The drop stops at the last saved number, 4, which the head line keeps although no value is
  // left.
  await third.drop(99);
  await third.close();
  assert.equal(new NumberedLog(file).seq, 4);
  assert.equal(readFileSync(file, 'utf8'), '{"after":4}\n');
});

test('a piece has at least one value, and no more than fits', async () => {
  const log = new NumberedLog(path());
  for (const size of [50, 10, 10, 10]) log.append('x'.repeat(size));
  await log.save();
  const numbers = (after: number, most = 100) => log.after(after, 30, most).map(({ seq }) => seq);
  // As JSON the texts have 52, 12, 12 and 12 characters. The first exceeds 30 but goes out alone;
  // behind it 12 + 12 fit, and a third would make 36.
  assert.deepEqual([numbers(0), numbers(1), numbers(1, 1), numbers(4)], [[1], [2, 3], [2], []]);
  await log.close();
});
