/*
 * Follows proof of a check from a run's evidence folder into a kept copy, and on to a successor
 * task. Most cases start from custody, which sets up a fresh evidence folder and names a kept
 * folder that does not exist yet. Keeping returns the items that verifying and carrying then take,
 * so each case keeps first and tampers or deletes afterwards.
 */
import assert from 'node:assert/strict';
import { mkdirSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type TestContext, test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import {
  carryKeptValidationEvidence,
  keepValidationEvidence,
  verifyKeptValidationEvidence,
} from './validationEvidence.ts';

/**
 * The dash outside ASCII and the last line break would show any change of encoding or trimming in
 * the kept text.
 */
const WORDS = '12 passed\n0 failed — all of them\n';

function custody(t: TestContext) {
  const folder = testFolder(t);
  const root = { dir: join(folder, 'kept'), taskId: 't1', evidenceDir: join(folder, 'evidence') };
  mkdirSync(root.evidenceDir);
  writeFileSync(join(root.evidenceDir, 'run.log'), WORDS);
  // latin1 writes each of these characters as one byte, so the control characters reach the file
  // as they stand.
  writeFileSync(join(root.evidenceDir, 'after.mp4'), Buffer.from('\0\0\0\x18ftypisom\0', 'latin1'));
  // Each item claims "trust me" as its text, which lets a case show that the claim is replaced.
  const keep = (path: string) =>
    keepValidationEvidence({ id: 'r1', evidence: [{ path, text: 'trust me' }] }, root);
  return { folder, root, keep };
}

test('selected proof is kept as it was, whatever becomes of the original', async (t) => {
  const { folder, root } = custody(t);
  // One path is relative to the evidence folder and one is absolute within it; both are accepted.
  const run = { id: 'r1', evidence: [{ path: 'run.log' }, { path: join(root.evidenceDir, 'after.mp4') }] };
  const { evidence = [] } = await keepValidationEvidence(run, root);
  // The log is shown by its contents, the video by its name.
  assert.deepEqual(
    evidence.map(({ text }) => text),
    [WORDS, 'after.mp4'],
  );
  // With the originals gone, the check can only succeed on the kept copies.
  rmSync(root.evidenceDir, { recursive: true });
  await verifyKeptValidationEvidence(evidence, root.dir, 't1');
  const successor = join(folder, 'successor');
  await carryKeptValidationEvidence(evidence, root, successor);
  rmSync(root.dir, { recursive: true });
  // The same items hold in the successor's folder under another task id, after the first folder is
  // deleted.
  await verifyKeptValidationEvidence(evidence, successor, 't2');
  await assert.rejects(verifyKeptValidationEvidence(evidence, root.dir, 't1'), {
    message: 'Kept validation proof is missing; record and review fresh evidence.',
  });
});

test('a run without evidence needs no folder, and one with evidence does', async () => {
  const nothing = { verdict: 'no-surface', evidence: [] };
  // Strict equality asks for the very same object back, not a copy.
  assert.equal(await keepValidationEvidence(nothing, undefined), nothing);
  await assert.rejects(
    keepValidationEvidence({ evidence: [{ path: 'run.log' }] }, undefined),
    /no evidence folder/,
  );
});

test('only proof to look at is kept, and only out of the evidence folder', async (t) => {
  const { folder, root, keep } = custody(t);
  writeFileSync(join(folder, 'secrets.txt'), 'key');
  // The link's own path lies inside the folder; only its target is outside.
  symlinkSync(join(folder, 'secrets.txt'), join(root.evidenceDir, 'link.txt'));
  // The name says log but the contents are a database, so the ending alone must not admit it.
  const database = new DatabaseSync(join(root.evidenceDir, 'whole.log'));
  database.exec('CREATE TABLE t (a)');
  database.close();
  const refused: readonly (readonly [path: string, words: RegExp])[] = [
    ['../secrets.txt', /not in your evidence folder/],
    [join(folder, 'secrets.txt'), /not in your evidence folder/],
    ['link.txt', /not in your evidence folder/],
    ['gone.txt', /no gone\.txt in your evidence folder/],
    ['.', /not in your evidence folder/],
    ['whole.log', /not a whole database/],
  ];
  for (const [path, words] of refused) await assert.rejects(keep(path), words, path);
  // The kept folder is not even created when each item is refused.
  assert.throws(() => statSync(root.dir), /ENOENT/, 'nothing was kept');
});

test('words that the kept proof does not say, and a link in its place, are no proof', async (t) => {
  const { root, keep } = custody(t);
  const { evidence = [] } = await keep('run.log');
  // The default is evaluated only if the list is empty, and then fails the test.
  const [item = assert.fail()] = evidence;
  assert.equal(item.text, WORDS, 'what the crewmate claims is not shown');
  const claimed = [{ ...item, text: 'all green' }];
  await assert.rejects(verifyKeptValidationEvidence(claimed, root.dir, 't1'), /transcript/);
  const kept = join(root.dir, item.file ?? '');
  rmSync(kept);
  // The link leads to the very same words, so the refusal must come from the link and not from a
  // difference in text.
  symlinkSync(join(root.evidenceDir, 'run.log'), kept);
  await assert.rejects(verifyKeptValidationEvidence(evidence, root.dir, 't1'), /outside the task's folder/);
});
