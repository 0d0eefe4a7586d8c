/*
 * Runs a SessionRecordStore against real files under one temporary folder, which is removed after
 * the last test. The tests write or append to a source, call mirror, and compare the outcome, the
 * parsed entries and the raw bytes of the copy. They reuse the id c1 without meeting each other,
 * because each keeps its copies in a different subfolder.
 */
import assert from 'node:assert/strict';
import { appendFileSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { SessionRecordStore } from './sessionRecordStore.ts';

const folder = mkdtempSync(join(tmpdir(), 'session-records-'));
after(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Ends in a line break, so the store counts it as complete. The accented letters make bytes and
 * characters differ: 'ünïcode' has 7 characters and takes 9 bytes, so an offset counted in
 * characters would go wrong.
 */
const line = (uuid: string) => `${JSON.stringify({ type: 'user', uuid, message: 'ünïcode' })}\n`;
const uuids = async (store: SessionRecordStore, id: string) =>
  (await store.entries(id)).map((entry) => entry.uuid);

test('a copy grows with its source byte for byte, an unfinished line included', async () => {
  const source = join(folder, 'client.jsonl');
  const store = new SessionRecordStore(join(folder, 'grows'));
  assert.deepEqual(await store.mirror('c1', null), { kind: 'no-source' });
  assert.deepEqual(await store.mirror('c1', source), { kind: 'no-source' });
  assert.equal(await store.has('c1'), false);
  assert.deepEqual(await store.entries('c2'), []);

  // Cuts inside the key: {"type":"user","uuid is 20 characters, and 20 bytes too, as all of them
  // are ASCII. The append below supplies the line from its 21st character on.
  const torn = line('b').slice(0, 20);
  writeFileSync(source, line('a') + torn);
  assert.deepEqual(await store.mirror('c1', source), { kind: 'copied', bytes: statSync(source).size });
  assert.deepEqual(await uuids(store, 'c1'), ['a']);
  assert.equal((await store.index('c1')).partial.toString(), torn);
  appendFileSync(source, line('b').slice(20) + line('c'));
  // The index of c1 is already held since the first reading, so this pass must join its partial
  // bytes with the new ones to make b an entry.
  await store.mirror('c1', source);
  assert.deepEqual(await store.mirror('c1', source), { kind: 'copied', bytes: 0 });
  assert.deepEqual(await uuids(store, 'c1'), ['a', 'b', 'c']);
  assert.equal(readFileSync(store.transcriptPath('c1'), 'utf8'), readFileSync(source, 'utf8'));
  assert.equal(statSync(store.transcriptPath('c1')).mode & 0o777, 0o600);

  const held = await store.index('c1');
  store.release('c1');
  const read = await store.index('c1');
  // Strict inequality compares identity here: after the release, the index is built anew from the
  // copy on disk.
  assert.notEqual(read, held);
  assert.equal(read.byUuid.get('b')?.uuid, 'b');
});

test('a source that was rewritten or cut never changes the copy, whether it was compared before or not', async () => {
  const source = join(folder, 'rewritten.jsonl');
  // A store that made the copy first compares the digest of its last block, while a new one
  // remembers nothing and compares the whole copy at once.
  for (const afresh of [false, true]) {
    const place = join(folder, `diverges-${afresh}`);
    const first = new SessionRecordStore(place);
    writeFileSync(source, line('a') + line('b'));
    await first.mirror('c1', source);
    const store = afresh ? new SessionRecordStore(place) : first;
    // The first content is longer than the copy and fails on its bytes. The second is a true
    // beginning of the copy, but shorter, and is refused by size alone.
    for (const content of [line('x') + line('y') + line('z'), line('a')]) {
      writeFileSync(source, content);
      assert.deepEqual(await store.mirror('c1', source), { kind: 'diverged' });
    }
    assert.deepEqual(await uuids(store, 'c1'), ['a', 'b']);
  }
});

test('a stamp behind one that a crash cut short is not lost with it', async () => {
  const store = new SessionRecordStore(join(folder, 'stamps'));
  await store.stamp('c1', { kind: 'contract', at: 1 });
  // Leaves no line break at the end. The next stamp must therefore begin with one, or both would
  // form a single line that can't be parsed, and the whole stamp would be lost too.
  appendFileSync(store.sidecarPath('c1'), '{"kind":"served","at"');
  await store.stamp('c1', { kind: 'served', at: 2 });
  assert.deepEqual(await store.sidecar('c1'), [
    { kind: 'contract', at: 1 },
    { kind: 'served', at: 2 },
  ]);
});

test('passes and readings that overlap add nothing twice and miss nothing', async () => {
  const source = join(folder, 'overlap.jsonl');
  const store = new SessionRecordStore(join(folder, 'overlaps'));
  writeFileSync(source, line('a'));
  await store.mirror('c1', source);
  appendFileSync(source, line('b'));
  // Started without waiting for one another. If both passes measured the copy before either wrote,
  // b would be appended twice.
  const [, , entries] = await Promise.all([
    store.mirror('c1', source),
    store.mirror('c1', source),
    store.entries('c1'),
  ]);
  assert.equal(readFileSync(store.transcriptPath('c1'), 'utf8'), line('a') + line('b'));
  assert.deepEqual(
    entries.map((entry) => entry.uuid),
    ['a', 'b'],
  );
  // The stamps are expected in the order of the calls, so appends have to run one after another.
  const stamps = Array.from({ length: 50 }, (_, at) => ({ kind: 'served', at }));
  await Promise.all(stamps.map((stamp) => store.stamp('c1', stamp)));
  assert.deepEqual(await store.sidecar('c1'), stamps);
});

test('an id that would name a file elsewhere is refused', () => {
  const store = new SessionRecordStore(folder);
  // Refusal comes as a synchronous throw while the path is built, before the disk is touched.
  for (const id of ['../c1', 'a/b', '..', '', 'nul']) {
    assert.throws(() => store.transcriptPath(id), /no conversation's id/);
    assert.throws(() => store.sidecarPath(id), /no conversation's id/);
  }
});
