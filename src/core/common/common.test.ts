/*
 * Runs six small helpers, one test each, on real files, promises and streams. The record file test
 * works in a temporary folder that is made as the module loads and removed after the last test.
 * The two tests of overlapping work force their order with a promise resolved by hand and turns of
 * the event loop, so neither depends on how long a delay takes.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { after, test } from 'node:test';
import { z } from 'zod';
import { readLines } from './lineReader.ts';
import { pathSegment } from './pathSegment.ts';
import { saysWhole } from './plainWords.ts';
import { QueueOfOne } from './queueOfOne.ts';
import { RecordFile, UnreadableRecordFileError } from './recordFile.ts';
import { singleFlight } from './singleFlight.ts';

const folder = mkdtempSync(join(tmpdir(), 'ambrovex-common-'));
after(() => rmSync(folder, { recursive: true, force: true }));

test('a record file keeps what it cannot read, and only its owner can read it', () => {
  const path = join(folder, 'own', 'record.json');
  const file = new RecordFile(path, z.object({ count: z.number() }), { count: 0 });
  assert.deepEqual(file.read(), { count: 0 });
  file.write({ count: 1 });
  assert.deepEqual(file.read(), { count: 1 });
  assert.equal(statSync(path).mode & 0o777, 0o600);
  assert.equal(statSync(join(folder, 'own')).mode & 0o777, 0o700);
  assert.deepEqual(readdirSync(join(folder, 'own')), ['record.json']);
  // The first text is broken JSON, the second parses but fails the schema. Either way a read falls
  // back to the default, and a write must refuse, or the default would replace bytes that someone
  // could still rescue.
  for (const damaged of ['{"count":', '{"count":"one"}']) {
    writeFileSync(path, damaged);
    assert.deepEqual(file.read(), { count: 0 });
    assert.throws(() => file.write({ count: 2 }), UnreadableRecordFileError);
    assert.equal(readFileSync(path, 'utf8'), damaged);
  }
});

test('a name becomes one safe path segment of its own', () => {
  for (const plain of ['3f2a-77', 'github.com', 'a']) assert.equal(pathSegment(plain), plain);
  const names = [
    '',
    '.',
    '..',
    '../up',
    'a/b',
    'a\\b',
    'a b',
    'A b',
    'CON',
    'nul.txt',
    'end.',
    'é'.repeat(300),
  ];
  const segments = names.map(pathSegment);
  for (const segment of segments) assert.match(segment, /^[a-z0-9][a-z0-9-]{0,70}$/);
  // Twelve names must give twelve segments: merely lowering case or swapping odd characters for a
  // hyphen would make "a/b", "a b" and "A b" one.
  assert.equal(new Set(segments).size, names.length);
});

test('a queue of one keeps the order, survives a failure and lets go while someone is awaited', async () => {
  const queue = new QueueOfOne();
  const person = Promise.withResolvers<string>();
  const log: string[] = [];
  const first = queue.run(async ({ letGoWhile }) => {
    log.push('first begins');
    log.push(`first hears ${await letGoWhile(() => person.promise)}`);
  });
  const broken = queue.run(async () => {
    log.push('second fails');
    throw new Error('no');
  });
  const third = queue.run(async () => {
    log.push('third begins');
    person.resolve('yes');
    // The first piece of work could already go on here, since its answer has come. The log shows
    // that it waits for its place again until the third has ended.
    await new Promise(setImmediate);
    log.push('third ends');
  });
  // Looked at before the others, so that the rejection has a handler before the event loop turns.
  await assert.rejects(broken, /no/);
  await Promise.all([first, third]);
  assert.deepEqual(log, ['first begins', 'second fails', 'third begins', 'third ends', 'first hears yes']);
});

test('whoever asks while work runs shares its outcome', async () => {
  let runs = 0;
  const read = singleFlight(async (key: string) => {
    runs += 1;
    await new Promise(setImmediate);
    if (key === 'broken') throw new Error('unreadable');
    return runs;
  });
  assert.deepEqual(await Promise.all([read('a'), read('a')]), [1, 1]);
  assert.equal(await read('a'), 2);
  await assert.rejects(Promise.all([read('broken'), read('broken')]), /unreadable/);
  // One run for the pair of "a", one for the later "a", since a settled outcome is not kept, and
  // one for both calls of "broken".
  assert.equal(runs, 3);
});

test('lines of a program arrive whole however its output was cut', async () => {
  const text = '{"a":"é\u2028"}\r\n\nsecond\nlast';
  for (const size of [1, 2, 5, 100]) {
    const lines: string[] = [];
    const output = new PassThrough();
    readLines(output, (line) => lines.push(line));
    const bytes = Buffer.from(text);
    // In UTF-8 "é" takes two bytes and U+2028 three, so size 1 cuts inside both and also parts
    // "\r" from "\n", while 100 sends all 27 bytes at once.
    for (let at = 0; at < bytes.length; at += size) output.write(bytes.subarray(at, at + size));
    output.end();
    // A stream closes after its end, and only the end hands over "last", which has no line feed
    // behind it.
    await new Promise((resolve) => output.on('close', resolve));
    assert.deepEqual(lines, ['{"a":"é\u2028"}', '', 'second', 'last']);
  }
});

test('whole sentences say what they say, and a part of one may say the opposite', () => {
  // Case, list marks, quotation marks and a closing full stop don't count, but a ban or a
  // condition around the words does, even when it stands in the line above a list.
  const cases: readonly [said: string, words: string, isSaid: boolean][] = [
    ['Ok. Name the unit in v1.2! Thanks', 'name the unit in v1.2', true],
    ['Use tabs. Name units. Thanks', 'Use tabs; name units.', false],
    ['Use tabs. Name units. Thanks', 'Use tabs. “Name units.”', true],
    ['- use tabs\n- name units', 'Name units.', true],
    ['Never push to main.', 'Push to main.', false],
    ['Post it once I have seen it.', 'Post it.', false],
    ['Never do this:\n- push to main\n- force', 'Push to main', false],
    ['推送到主分支。谢谢', '推送到主分支', true],
    ['Ok.', '...', false],
  ];
  for (const [said, words, isSaid] of cases) assert.equal(saysWhole(said, words), isSaid, words);
});
