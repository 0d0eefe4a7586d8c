/*
 * Checks that a saved file stays listed when the list is emptied during the save. A `Set` stands
 * in for the list, and the folder's real content is compared with it at the end.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { appPathsFor, crewmateHandoverDir } from '../common/paths.ts';
import { savesFile } from './savedFile.ts';

test('a file is listed although all files were deleted while it was saved', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'saved-file-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const tasks = new TestTasks();
  tasks.file('t1');
  const paths = appPathsFor(folder);
  const listed = new Set<string>();
  const save = savesFile({
    ...{ paths, tasks: tasks.service },
    noteFile: (_, name) => listed.add(name),
  });
  const saved = save(
    { kind: 'task', taskId: 't1' },
    { name: 'a.txt', bytes: Buffer.from('a'), keptDays: 30 },
  );
  // An async function runs at once up to its first `await`, so the name is listed before `save`
  // returns. Clearing now plays the delete, and only the second `noteFile` after the write can
  // restore it.
  assert.equal(listed.size, 1);
  listed.clear();
  await saved;
  assert.deepEqual([...listed], readdirSync(crewmateHandoverDir(paths, 't1')));
});
