/*
 * Follows reported files over real temporary folders, from the report call that copies them to the
 * hand-over that puts them before another task's crewmate. The refusals come first, while nothing
 * has been kept, and the hand-over to a closed task comes last.
 */
import assert from 'node:assert/strict';
import { readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { write } from '../../../../test/standins/gitRepos.ts';
import { ReportingCrew } from '../../../../test/standins/reportingCrew.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { crewmateEvidenceDir } from '../../common/paths.ts';
import { crewCall } from '../../tools/crewCall.ts';

test('files go with a report as they are then, and on to the crewmate of another task', async (t) => {
  const crew = new ReportingCrew(t);
  const { tasks } = crew.world;
  const { service } = tasks;
  const [cwd, outside] = [testFolder(t), testFolder(t)];
  service.placement.setWorkspace('t1', { cwd, branch: 'zw/t1', repoDir: '/repo' });
  tasks.file('next');
  const report = async (...files: string[]) =>
    crew.intake
      .toolsFor(tasks.task('t1'))
      .onReport?.({ text: 'Done.', files }, crewCall(new AbortController().signal)) ?? assert.fail();
  const hand = (to = 'next') => crew.files.handFiles(tasks.task('t1'), tasks.task(to));

  write(join(outside, 'key'), 'secret');
  // The link's own name lies inside the working folder but its target does not, so `notes` must be
  // refused like the outside path itself.
  symlinkSync(join(outside, 'key'), join(cwd, 'notes'));
  for (const stray of ['gone.txt', 'notes', join(outside, 'key')]) {
    await assert.rejects(report(stray), /There is no file .* Nothing was reported/);
  }
  // The three refused reports left no copies behind, so the hand-over finds nothing to send and
  // records no receiver.
  await assert.rejects(hand(), /has no reported files, so nothing was sent/);
  assert.equal(service.capture.resultHandoffOf('t1'), undefined);

  write(join(cwd, 'out/table.csv'), 'a,b');
  write(join(crewmateEvidenceDir(crew.paths, 't1'), 'seen.txt'), 'It opens.');
  assert.match(
    await report('out/table.csv', join(crewmateEvidenceDir(crew.paths, 't1'), 'seen.txt')),
    /Reported/,
  );
  // Overwrites the source after the report; reading `a,b` from the handed folder further down
  // proves that the copy dates from the report.
  writeFileSync(join(cwd, 'out/table.csv'), 'changed later');
  const told = await hand();
  // The list is sorted and holds relative names: the evidence file was reported by its full path,
  // yet appears as `seen.txt`.
  const [, folder = ''] = /, in (.*):\n- out\/table\.csv\n- seen\.txt$/.exec(told) ?? assert.fail(told);
  assert.equal(readFileSync(join(folder, 'out/table.csv'), 'utf8'), 'a,b');
  assert.equal(service.capture.resultHandoffOf('t1'), 'next');
  service.close('next', { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  await assert.rejects(hand(), /is closed, so nothing was sent/);
});
