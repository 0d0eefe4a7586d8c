/*
 * Tests the freeze recording, from whole runs down to its single parts. The first test runs a
 * separate program twice over one folder and checks the record that it leaves on disk. The others
 * work in this process: on the limit and repair of the record, on the tally that passes through
 * shared settings from one version to the next, and on the choice of builds that record. Each test
 * makes its own folder or in-memory database, so their order doesn't matter.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { bareEnv } from '../processes/bareEnv.ts';
import { runProgram } from '../processes/runProgram.ts';
import { openInMemoryDatabase } from '../storage/database.ts';
import { SettingsStore } from '../storage/settings/settingsStore.ts';
import { freezeWake } from '../wakes/freezes.ts';
import { renderWake } from '../wakes/renderWake.ts';
import { isFreezeRecorderEnabled } from './armWatchdog.ts';
import { type FinishedFreeze, type FreezeLine, freezeLineSchema, isFinished } from './freezeLine.ts';
import { FreezeTally } from './freezeTally.ts';
import { FreezeRecord, RECORD_MAX_LINES } from './watchdog/freezeRecord.ts';

/**
 * A program of its own, since a stall or a SIGKILL in this process would hit the test runner
 * itself.
 */
const APP = fileURLToPath(new URL('../../../test/standins/stallingApp.ts', import.meta.url));

function folderFor(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'freeze-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/**
 * Strict on purpose: a line that is no JSON or doesn't fit the schema throws and fails the test,
 * where the record itself would pass over it.
 */
function recordIn(folder: string): readonly FreezeLine[] {
  const lines = readFileSync(join(folder, 'freezes.jsonl'), 'utf8').trimEnd().split('\n');
  return lines.map((line) => freezeLineSchema.parse(JSON.parse(line)));
}

/**
 * No status, so isFinished holds; no build either, so a tally counts it for the version that is
 * running.
 */
const stall = (line: Partial<FinishedFreeze>): FinishedFreeze => ({
  at: '2026-01-02T00:00:00.000Z',
  wallMs: 500,
  cpuMs: 400,
  frames: [],
  ...line,
});

test('stalls of every kind are named, one that a kill cut off is kept, and the app ends at once', async (t) => {
  const folder = folderFor(t);
  // Both runs get the same folder, so the second finds the line that the killed one left as
  // started.
  const run = (...ways: string[]) =>
    runProgram({ program: process.execPath, args: ['--expose-gc', APP, folder, ...ways], env: bareEnv() });
  await assert.rejects(run('killed'), /SIGKILL/);
  const ways = ['loop', 'child', 'native', 'collect'];
  const { code, stderr } = await run(...ways);
  assert.deepEqual([code, stderr], [0, ''], 'nothing holds up its end');

  const lines = recordIn(folder);
  // Exactly one unfinished line may remain, and it must have gone from started to interrupted.
  const [cut, ...others] = lines.filter((line) => !isFinished(line));
  // Times in ISO 8601 and UTC sort as text, so plain comparison tells which is later.
  assert(cut?.status === 'interrupted' && (cut.interruptedAt ?? '') > cut.at);
  assert.deepEqual(others, []);
  // The newest finished line of each way counts; further stalls in the record do no harm.
  const finished = ways.map((way) => lines.filter(isFinished).findLast(({ step }) => step === way));
  for (const [place, way] of ways.entries()) {
    const line = finished[place];
    assert(line?.speed, way);
    const { at, captureRequestedAt = '', capturedAt = '', speed, cpuMs, frames, window, sleep } = line;
    assert.deepEqual([window, sleep], ['hidden', undefined]);
    assert(at <= captureRequestedAt && captureRequestedAt <= capturedAt, way);
    assert(speed.fastestNs > 0 && speed.fastestNs <= Math.min(speed.beforeNs, speed.afterNs));
    assert(cpuMs > 0);
    const own = frames.flatMap(({ file, name }) => (file === 'test/standins/stallingApp.ts' ? name : []));
    // Frames run from the innermost outwards, so the lower index was called by the higher one.
    // Should the way's own function be missing, its index is -1 and the comparison fails too.
    const innermost = own.indexOf('untilNoticed');
    assert(innermost !== -1 && innermost < own.indexOf(way), `${way}: ${JSON.stringify(frames)}`);
  }
  const [, child, , collect] = finished;
  assert.equal(child?.uncertain, 'waited');
  assert(collect?.gc && collect.gc.count >= 2 && collect.gc.fullMs > 0);
});

test('a full record gains the new line and loses its oldest; torn and foreign lines harm nothing', (t) => {
  const path = join(folderFor(t), 'freezes.jsonl');
  // The record is exactly full, and each line differs by its wallMs, so the first one left shows
  // how many went.
  const old = Array.from({ length: RECORD_MAX_LINES }, (_, index) =>
    JSON.stringify(stall({ wallMs: index })),
  );
  // The last line has no line break: LineRecord takes it for torn and drops it, which leaves 500.
  writeFileSync(path, `${old.join('\n')}\n{"incidentId":"to`);
  const record = new FreezeRecord(path);
  // This makes 501 lines, so old[0] goes. The finished line then replaces the started one by its
  // incidentId, and the count stays at 500 with old[1] in front.
  record.started('new', new Date());
  record.finished(stall({ incidentId: 'new' }));
  const lines = readFileSync(path, 'utf8').trimEnd().split('\n');
  assert.deepEqual([lines.length, lines[0]], [RECORD_MAX_LINES, old[1]]);
  assert.match(lines.at(-1) ?? '', /"incidentId":"new"/);
  assert.deepEqual(new FreezeRecord(path).interruptUnfinished(new Date()), [], 'it was finished');
});

test('the steerwright hears once of each version that has ended, and no unfinished stall has a length', () => {
  const settings = new SettingsStore(openInMemoryDatabase());
  const first = new FreezeTally(settings, '1.0.0', Date.parse('2026-01-01'));
  first.add(stall({ frames: [{ name: 'read', file: 'src/core/a.ts', line: 7, column: 1 }], step: 'board' }));
  first.flush();
  // Reads what the first tally flushed; 1.0.0 has ended by this, as another version now runs.
  const second = new FreezeTally(settings, '1.1.0', Date.parse('2026-02-01'));
  const cut = { incidentId: 'a', status: 'interrupted', interruptedAt: '2026-03-01T00:00:00.000Z' } as const;
  // Began a day before 1.1.0 first ran, so it counts for 1.0.0, although it was cut short only in
  // March.
  second.add({ ...cut, at: '2026-01-31T00:00:00.000Z' });
  // Began after 1.1.0 first ran, so it stays with that version and is told only once 1.2.0 runs.
  second.add({ ...cut, at: '2026-02-02T00:00:00.000Z' });
  const own = { id: 'app', name: 'ambrovex-apps' };
  const wakes = second.takeEnded().map((ended) => freezeWake(ended, own));
  assert.equal(wakes.length, 1);
  assert.match(
    renderWake(wakes[0] ?? { text: '' }),
    /version 1\.0\.0 stop answering 1 time and found 1 that never finished, .*took 0\.5 s in all.*board, read \(src\/core\/a\.ts:7\), 1 time/,
  );
  assert.deepEqual(second.takeEnded(), []);
  const [later] = new FreezeTally(settings, '1.2.0', Date.parse('2026-04-01')).takeEnded();
  assert(later);
  const words = renderWake(freezeWake(later, own));
  assert.match(
    words,
    /stop answering 0 times and found 1 that never finished, whose duration, processor time and location are unknown/,
  );
  assert.match(
    words,
    /None finished; the newest that never finished began at 2026-02-02T00:00:00\.000Z, and no location is known/,
  );
});

test('only early builds record, and whoever asks for it', () => {
  // In order: packaged, version, environment, and whether it records. An alpha that isn't packaged
  // doesn't.
  const cases = [
    [true, '0.6.2-alpha.44', {}, true],
    [true, '0.6.1', {}, false],
    [false, '0.6.2-alpha.44', {}, false],
    [false, '0.6.1', { AMBROVEX_FREEZE_RECORDER: '1' }, true],
  ] as const;
  for (const [packaged, version, env, expected] of cases) {
    assert.equal(isFreezeRecorderEnabled({ packaged, version, env }), expected, version);
  }
});
