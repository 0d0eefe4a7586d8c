/*
 * Drives ProjectTagStore through its one entry for writes, `change`, and checks both the answer
 * and what is stored afterwards. The first test carries one tag through its life, so its steps
 * depend on their order: the id from the first add is used by the edits, the task rows and the
 * removal. The second checks that refusals leave the tags of two projects untouched.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openInMemoryDatabase } from './database.ts';
import { ProjectTagRefusal, ProjectTagStore } from './projectTagStore.ts';

test("a project's tags are added, edited and removed, each change with what it did", () => {
  const db = openInMemoryDatabase();
  const tags = new ProjectTagStore(db);
  const added = tags.change({ op: 'add', projectId: 'p1', name: ' Billing ', description: 'Invoices' });
  // The same name is free in another project, because names are compared within one project only.
  tags.change({ op: 'add', projectId: 'p2', name: 'Billing' });
  const { tags: two } = tags.change({ op: 'add', projectId: 'p1', name: 'api' });
  assert.deepEqual(added.done, { op: 'add', name: 'Billing' });
  assert.deepEqual(
    two.map(({ name }) => name),
    ['api', 'Billing'],
  );
  const tagId = added.tags[0]?.id ?? '';
  assert.equal(tags.get(tagId)?.revision, 1);

  // Only the letter case changes. The name check finds this very tag and lets it pass, since the
  // id is its own.
  const renamed = tags.change({ op: 'edit', projectId: 'p1', tagId, name: 'billing' });
  assert.deepEqual(renamed.done, { op: 'edit', name: 'billing', was: 'Billing', described: false });
  const described = tags.change({ op: 'edit', projectId: 'p1', tagId, description: 'Invoices, dunning' });
  assert.deepEqual(described.done, { op: 'edit', name: 'billing', described: true });
  // Two edits, yet revision 2: the rename left it at 1, and only the new description raised it.
  assert.equal(tags.get(tagId)?.revision, 2);

  // Only t1 and t2 count for the removal: t3 has the tag off, and `moved` has it on but belongs to
  // p2.
  for (const [task, project, state] of [
    ['t1', 'p1', 'on'],
    ['t2', 'p1', 'on'],
    ['t3', 'p1', 'off'],
    ['moved', 'p2', 'on'],
  ] as const) {
    db.prepare("INSERT INTO tasks (id, project_id, status, created_at) VALUES (?, ?, 'open', 1)").run(
      task,
      project,
    );
    db.prepare(
      "INSERT INTO task_tags (task_id, tag_id, state, set_by, at) VALUES (?, ?, ?, 'captain', 1)",
    ).run(task, tagId, state);
  }
  const removed = tags.change({ op: 'remove', projectId: 'p1', tagId });
  assert.deepEqual(removed.done, { op: 'remove', name: 'billing', tasks: 2 });
  assert.deepEqual(
    removed.tags.map(({ name }) => name),
    ['api'],
  );
});

test('a refused change says why and changes nothing', () => {
  const tags = new ProjectTagStore(openInMemoryDatabase());
  const [first] = tags.change({ op: 'add', projectId: 'p1', name: 'API  calls' }).tags;
  const [second] = tags.change({ op: 'add', projectId: 'p2', name: 'Other' }).tags;
  assert.ok(first && second);
  // 'api calls ' clashes with 'API  calls' although case and spacing differ. The message quotes
  // the stored name, hence the two spaces in the pattern.
  const refused = [
    [{ op: 'add', projectId: 'p1', name: '  ' }, /needs a name/],
    [{ op: 'add', projectId: 'p1', name: 'api calls ' }, /already has a tag named "API {2}calls"/],
    [{ op: 'edit', projectId: 'p1', tagId: second.id, description: 'x' }, /no such tag/],
    [{ op: 'remove', projectId: 'p1', tagId: second.id }, /no such tag/],
  ] as const;
  for (const [change, words] of refused) {
    assert.throws(
      () => tags.change(change),
      (error) => error instanceof ProjectTagRefusal && words.test(error.message),
    );
  }
  assert.deepEqual(tags.list('p1'), [first]);
  assert.deepEqual(tags.list('p2'), [second]);
});
