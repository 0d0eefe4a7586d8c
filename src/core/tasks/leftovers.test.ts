import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { ClosedTaskFiles, LEFTOVER_AGE_MS } from './leftovers.ts';

/**
 * In sorted order, because `parts` sorts its listing and `deepEqual` compares by position.
 */
const KEPT = ['card-pictures', 'sessions'];

function filed(t: TestContext) {
  const crewmatesDir = testFolder(t);
  const tasks = new TestTasks();
  let passes = 0;
  const files = new ClosedTaskFiles({
    crewmatesDir,
    tasks: tasks.service,
    // Deletes before it returns, so a folder can be listed as soon as the pass has ended.
    deleteInBackground: (folder) => rmSync(folder, { recursive: true }),
    // `sweep` reads the clock exactly once, at its start, so counting the reads counts the passes.
    now: () => {
      passes += 1;
      return tasks.now;
    },
  });
  // Gives each task four entries, two kept and two removable, so a length of 4 below means
  // untouched.
  const file = (id: string, task: Parameters<TestTasks['file']>[1] = {}) => {
    tasks.file(id, task);
    for (const part of [...KEPT, 'evidence']) mkdirSync(join(crewmatesDir, id, part), { recursive: true });
    writeFileSync(join(crewmatesDir, id, 'notes.txt'), '');
  };
  const parts = (id: string) => readdirSync(join(crewmatesDir, id)).sort();
  const grow = () => {
    // The extra millisecond matters: `closedAt` must lie strictly before now minus the age, so a
    // task closed exactly that long ago still stays.
    tasks.now += LEFTOVER_AGE_MS + 1;
  };
  return { tasks, files, crewmatesDir, file, parts, grow, passes: () => passes };
}

test('what closed tasks leave goes once no live task can need it, and the closed record keeps its own', async (t) => {
  const { tasks, files, file, parts, grow } = filed(t);
  file('basis');
  file('origin');
  file('middle', { shape: { basis: tasks.task('basis').key } });
  tasks.service.graph.link('middle', 'origin', 'discovered-from', 'host');
  // Keeps `middle` needed although it is closed, and through it `basis` and `origin`; `other` has
  // no such tie.
  file('live', { blockedBy: ['middle'] });
  file('other');
  for (const id of ['basis', 'origin', 'middle', 'other']) tasks.close(id);
  await files.sweep();
  assert.equal(parts('other').length, 4, 'not old enough');
  grow();
  await files.sweep();
  assert.deepEqual(parts('other'), KEPT);
  assert.match(tasks.lastLine('other'), /evidence, notes\.txt$/);
  for (const id of ['basis', 'origin', 'middle', 'live']) assert.equal(parts(id).length, 4, id);
  // The clock stands still here, so `live` is too young while the three it held become free.
  // Skipped tasks are not remembered as cleared, so this pass looks at them again.
  tasks.service.close('live', { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  await files.sweep();
  for (const id of ['basis', 'origin', 'middle']) assert.deepEqual(parts(id), KEPT, id);
  assert.equal(parts('live').length, 4, 'closed just now');
});

test('one close is one pass, and no link leads it to other files', async (t) => {
  const { tasks, files, crewmatesDir, file, parts, grow, passes } = filed(t);
  const outside = testFolder(t);
  mkdirSync(join(outside, 'worktrees', 'copy'), { recursive: true });
  writeFileSync(join(outside, 'own.txt'), '');
  for (const id of ['old', 'linked', 'next']) file(id);
  symlinkSync(outside, join(crewmatesDir, 'old', 'evidence', 'all'));
  symlinkSync(join(outside, 'own.txt'), join(crewmatesDir, 'old', 'own.txt'));
  writeFileSync(join(crewmatesDir, 'old', 'evidence', '.git'), `gitdir: ${outside}/worktrees/copy\n`);
  rmSync(join(crewmatesDir, 'linked'), { recursive: true });
  // The task's whole folder is now a link, which a directory listing does not report as a
  // directory, so the pass never takes it up.
  symlinkSync(outside, join(crewmatesDir, 'linked'));
  tasks.close('old');
  tasks.close('linked');
  grow();
  // Watching starts after the first two closes, so only the close of `next` asks for a pass; the
  // returned stop function runs when the test ends.
  t.after(files.watch());
  tasks.close('next');
  await files.settled();
  // A note is a change but no close, so the count must stay at 1.
  tasks.service.note('old', 'Looked at again.');
  await files.settled();
  assert.deepEqual([passes(), parts('old')], [1, KEPT]);
  assert.equal(existsSync(join(outside, 'own.txt')) && existsSync(join(outside, 'worktrees', 'copy')), true);
  assert.doesNotMatch(tasks.lastLine('linked'), /removed/);
});
