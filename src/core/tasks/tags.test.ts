/*
 * Exercises how tags get onto a task and off it: set by hand, judged by a decision model, lost in
 * a move, or removed from the project. Each test builds a new record with `tagged()`, whose
 * `names()` reads the tags of task "a" afresh, so it can be asked again after every step. Besides
 * what a call answers, the tests look at what it leaves behind, such as timeline lines, announced
 * changes and rows.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { TaskTagRefusal } from './tags.ts';

/** Tasks of a project with the tags "bug" and "web", and a tag of another project. */
function tagged() {
  const tasks = new TestTasks();
  tasks.addRepo('alpha', 'ALP');
  tasks.file('a');
  const add = (projectId: string, name: string) => {
    const { tags } = tasks.service.changeProjectTags({ op: 'add', projectId, name, description: name });
    const tag = tags.find((other) => other.name === name);
    assert.ok(tag);
    return tag.id;
  };
  const ids = { bug: add('scratch', 'bug'), web: add('scratch', 'web'), other: add('proj-alpha', 'other') };
  return { tasks, ids, names: () => tasks.service.tagsOf('a').map(({ name, by }) => `${name} ${by}`) };
}

test('a task carries only tags of its own project, and a refused change leaves them as they were', () => {
  const { tasks, ids, names } = tagged();
  const { service } = tasks;
  service.tags.setTaskTags('a', [{ tagId: ids.bug, on: true }], 'steerwright');
  // "web" is valid and comes first, so its row is already set when "other" throws; the names below
  // show that the whole write is taken back.
  const wanted = [ids.web, ids.other].map((tagId) => ({ tagId, on: true }));
  assert.throws(
    () => service.tags.setTaskTags('a', wanted, 'captain'),
    (error) => error instanceof TaskTagRefusal && /SCR-1 has no tag .* in its project\./.test(error.message),
  );
  assert.deepEqual(names(), ['bug steerwright']);
  service.moves.toProject('a', 'proj-alpha', 'captain');
  // Coming back matters: `of` hides tags of another project, so after one move a leftover row
  // would go unnoticed.
  service.moves.toProject('a', 'scratch', 'captain');
  assert.deepEqual(names(), []);
});

test('each direction in which tags moved is one quiet line', () => {
  const { tasks, ids, names } = tagged();
  tasks.service.tags.setTaskTags('a', [{ tagId: ids.bug, on: true }], 'captain');
  const wanted = [
    { tagId: ids.bug, on: false },
    { tagId: ids.web, on: true },
  ];
  assert.deepEqual(tasks.service.tags.setTaskTags('a', wanted, 'captain'), {
    added: ['web'],
    removed: ['bug'],
  });
  // Added comes before removed, though the wish to take "bug" off stood first.
  assert.deepEqual(
    tasks.service
      .timeline('a')
      .slice(-2)
      .map(({ text, feed, data }) => [text, feed, data?.news]),
    [
      ['Tags you added: web', false, false],
      ['Tags you took off: bug', false, false],
    ],
  );
  const seq = tasks.service.boardSeq();
  // Both wishes already hold, so the loop skips them and no line is written.
  tasks.service.tags.setTaskTags('a', wanted, 'captain');
  assert.equal(tasks.service.boardSeq(), seq);
  assert.deepEqual(names(), ['web captain']);
});

test('a decision model never changes what a person set, nor answers for a newer description', () => {
  const { tasks, ids, names } = tagged();
  const { service } = tasks;
  service.tags.setTaskTags('a', [{ tagId: ids.bug, on: true }], 'captain');
  // Taking the tag off keeps a row with `on` false, and that row stops a later "yes" from the
  // model.
  service.tags.setTaskTags('a', [{ tagId: ids.bug, on: false }], 'captain');
  const judge = (answer: string, revision = 1) =>
    service.tags.judge('a', [
      { tagId: ids.bug, revision, answer },
      { tagId: ids.web, revision, answer },
    ]);
  // An unsure answer for "web" still writes a row, with the tag off, so it counts as kept.
  assert.deepEqual(judge('perhaps'), { added: [], removed: [], kept: 1 });
  assert.deepEqual(judge('yes'), { added: ['web'], removed: [], kept: 1 });
  assert.deepEqual(judge('perhaps'), { added: [], removed: [], kept: 1 });
  service.changeProjectTags({ op: 'edit', projectId: 'scratch', tagId: ids.web, description: 'the site' });
  // The edit raised the revision to 2, so answers given for revision 1 are passed over.
  assert.equal(judge('no').kept, 0);
  assert.deepEqual(names(), ['web decision']);
  assert.deepEqual(judge('no', 2).removed, ['web']);
  assert.equal(service.tags.judge('gone', []).kept, 0);
});

test('a tag that its project gives up comes off every task in the same change', () => {
  const { tasks, ids, names } = tagged();
  tasks.service.tags.setTaskTags('a', [{ tagId: ids.web, on: true }], 'captain');
  const { done } = tasks.service.changeProjectTags({ op: 'remove', projectId: 'scratch', tagId: ids.web });
  assert.deepEqual(done, { op: 'remove', name: 'web', tasks: 1 });
  assert.deepEqual(tasks.changes.at(-1)?.taskIds, ['a']);
  assert.deepEqual(names(), []);
  // Counts the rows directly, because `names()` would also be empty if rows of a removed tag
  // stayed.
  assert.equal(tasks.db.prepare('SELECT count(*) AS rows FROM task_tags').get()?.rows, 0);
});
