/*
 * Exercises the record that the app keeps of a conversation: finding the client's file, comparing
 * contracts, walking and digesting chains, and stamping turns. The middle tests work on plain
 * objects, while the first and the last write real files under one temporary folder, which is
 * removed at the end. The last test joins the pieces: the client's file is mirrored and indexed,
 * the prompt's parent chain is fingerprinted, and the stamps are read back by a second record on
 * the same store.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { SessionRecordStore } from '../../session/records/sessionRecordStore.ts';
import { contractChanges, contractRecord } from './contractChanges.ts';
import { chainTo, PrefixDigest } from './prefixDigest.ts';
import { ClaudeSessionRecord, pushed } from './sessionRecord.ts';
import { ClaudeTranscriptLookup } from './transcripts.ts';

const folder = mkdtempSync(join(tmpdir(), 'claude-records-'));
after(() => rmSync(folder, { recursive: true, force: true }));
const SESSION = '0c9e5f3a-1b2c-4d5e-8f90-123456789abc';

test('a conversation is found in its own working folder alone, however the client named that', () => {
  const lookup = new ClaudeTranscriptLookup(folder);
  const cwd = '/home/ada/.ambrovex/worktrees/heron_v1.2';
  const kept = (name: string) => {
    const path = join(folder, 'projects', name, `${SESSION}.jsonl`);
    mkdirSync(join(path, '..'), { recursive: true });
    writeFileSync(path, '');
    return path;
  };
  // The same id lies in another project's folder here, so a search by id alone would wrongly find
  // it.
  kept('-home-ada-elsewhere');
  assert.equal(lookup.find(SESSION, cwd), undefined);
  // Every character but letters and digits became "-", so "/.ambrovex" reads "--ambrovex" and
  // "heron_v1.2" reads "heron-v1-2".
  const present = kept('-home-ada--ambrovex-worktrees-heron-v1-2');
  assert.equal(lookup.find(SESSION, cwd), present);
  // The older spelling turns just the slashes. It is tried first, so it wins while both files
  // exist.
  const older = kept('-home-ada-.ambrovex-worktrees-heron_v1.2');
  assert.equal(lookup.find(SESSION, cwd), older);
  // This path has 250 characters, past the limit of 200, so the folder is matched by its first 200
  // and a "-", whatever ending follows.
  const deep = `/home/ada/${'heron/'.repeat(40)}`;
  const cut = kept(`${deep.replaceAll('/', '-').slice(0, 200)}-k3x9a`);
  assert.equal(lookup.find(SESSION, deep), cut);
  // None of these has the form of a UUID, so they are turned down before a path is built from
  // them.
  for (const token of ['../projects/x', '/home/ada/old.jsonl', ''])
    assert.equal(lookup.find(token, cwd), undefined);
});

test('a contract changed in its parts that differ, and one that names no tools says nothing of them', () => {
  const stamp = {
    version: '1.1',
    promptSha: 'p',
    instructionsSha: 'i',
    toolsSha: 't',
    tools: { a: '1', b: '2' },
  };
  const recorded = contractRecord(stamp, 0);
  // Without its hashes for single tools, a record can be compared by the hash of all tools alone.
  const { tool_shas: _, ...whole } = recorded;
  assert.deepEqual(contractChanges(recorded, { ...stamp, tools: { b: '2', a: '1' } }), []);
  assert.deepEqual(contractChanges(recorded, { ...stamp, tools: { ...stamp.tools, c: '3' } }), ['tools']);
  assert.deepEqual(contractChanges(recorded, { ...stamp, tools: { a: '1', b: 'x' } }), ['tools']);
  // A stamp that lists no tools reports no change in them, even though its toolsSha differs from
  // the recorded one.
  const { tools: __, ...unnamed } = stamp;
  assert.deepEqual(contractChanges(recorded, { ...unnamed, toolsSha: 'x' }), []);
  assert.deepEqual(contractChanges(whole, stamp), []);
  assert.deepEqual(contractChanges(whole, { ...stamp, toolsSha: 'x', promptSha: 'x' }), ['prompt', 'tools']);
});

test('a chain is walked to its root, and ends at a break or a loop', () => {
  const entry = (uuid: string, parentUuid: string | null) => [uuid, { uuid, parentUuid }] as const;
  const entries = new Map([
    entry('a', null),
    entry('b', 'a'),
    entry('c', 'b'),
    entry('x', 'gone'),
    entry('l', 'm'),
    entry('m', 'l'),
  ]);
  const walked = (from: string | null) => chainTo(entries, from).map(({ uuid }) => uuid);
  // From "x" the walk stops at the absent "gone" and keeps "x"; from "m" it goes to "l", meets "m"
  // again and stops. Reversing then puts the earliest entry first.
  assert.deepEqual(
    [walked('c'), walked('x'), walked('m'), walked('gone'), walked(null)],
    [['a', 'b', 'c'], ['x'], ['l', 'm'], [], []],
  );
});

test('a longer chain digests only what it adds, to the digest of its whole array', () => {
  let written = 0;
  const entry = (uuid: string) => ({
    uuid,
    text: 'ünï',
    // JSON.stringify calls this once for each entry that it writes, which makes the counter a
    // measure of the work done.
    toJSON() {
      written += 1;
      return { uuid, text: 'ünï' };
    },
  });
  const chain = [...'abcdef'].map(entry);
  const digest = new PrefixDigest();
  const expect = (part: typeof chain) => {
    const sha256 = createHash('sha256').update(JSON.stringify(part)).digest('hex');
    // The expected hash has just written out every entry itself, so the count starts again before
    // the digest runs.
    written = 0;
    assert.deepEqual(digest.fingerprint(part), { messageCount: part.length, sha256 });
    return written;
  };
  assert.deepEqual([expect([]), expect(chain.slice(0, 3)), expect(chain), expect(chain)], [0, 3, 3, 0]);
  // Checkpoints stand at 0, 3 and 6 entries. This chain shares four, so the digest goes on from 3
  // and writes "d" and "x".
  assert.equal(
    expect([...chain.slice(0, 4), entry('x')]),
    2,
    'a chain that parted goes on from the last one shared',
  );
});

test('each turn stamps what it served, the contract only when it changed, and both are read back', async () => {
  const cwd = '/home/ada/heron';
  const configDir = join(folder, 'config');
  const source = join(configDir, 'projects', '-home-ada-heron', `${SESSION}.jsonl`);
  mkdirSync(join(source, '..'), { recursive: true });
  const log: string[] = [];
  const open = () =>
    new ClaudeSessionRecord({
      sessionId: SESSION,
      cwd,
      store: new SessionRecordStore(join(folder, 'copies')),
      transcripts: new ClaudeTranscriptLookup(configDir),
      clock: { now: () => 7 },
      log: (line) => log.push(line),
    });
  const record = open();
  const stamp = { version: '1.1', promptSha: 'p', toolsSha: 't' };
  const [prompt, steer, unread] = [
    pushed('prompt', { text: 'hello' }),
    pushed('steer', { text: 'quickly' }),
    pushed('steer', { text: 'too late' }),
  ];
  prompt.acked = true;
  steer.acked = true;
  // No transcript existed when the record was constructed, so it began as false, and keep stamps a
  // contract only once this is true.
  record.isBegun = true;
  const lines = [
    { uuid: 'root', parentUuid: null },
    { uuid: prompt.uuid, parentUuid: 'root' },
    { uuid: steer.uuid, parentUuid: prompt.uuid },
  ];
  writeFileSync(source, lines.map((line) => `${JSON.stringify(line)}\n`).join(''));
  const totals = { opus: { input: 1, output: 2, cacheRead: 0, cacheWrite: 0, cost: 0.1 } };
  for (let turn = 0; turn < 2; turn += 1) {
    await record.keep({ messages: [prompt, steer, unread], totals, contract: stamp });
  }
  const served = record.servedState;
  // The prefix ends before the prompt itself: its parent chain holds "root" alone, hence a count
  // of 1.
  assert.deepEqual([served?.prompt?.entryId, served?.prompt?.prefix.messageCount], [prompt.uuid, 1]);
  assert.deepEqual(served?.steers, [{ entryId: steer.uuid }]);

  // With the client's files gone, the second record has just the app's copy and its stamps to read
  // from.
  rmSync(configDir, { recursive: true });
  const later = open();
  await later.load();
  await later.keep();
  assert.deepEqual([later.servedState, later.totals], [served, totals]);
  assert.deepEqual(later.changesUnder({ ...stamp, version: '2.0' }), ['version']);
  const stamps = await new SessionRecordStore(join(folder, 'copies')).sidecar(SESSION);
  assert.deepEqual(
    stamps.map(({ kind }) => kind),
    ['contract', 'served', 'served'],
  );
  // keep logs its errors instead of throwing them, so a failure inside it would show up here.
  assert.deepEqual(log, []);
});
