/*
 * Runs ChangeComments.readTask against a fake forge and a fake crew, with TestTasks keeping the
 * records. The forge answers with whatever `pull` and `comments` hold at that moment, so the test
 * steers by changing them between reads, and `keep` collects what would have been told. The steps
 * build on one another: the cursor that one read stores decides what the next one skips.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import type { PullComment } from '../../forge/forge.ts';
import type { WakeBody } from '../../wakes/wake.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { CHANGE_COMMENTS, ChangeComments } from './changeComments.ts';

const said = (id: number, body: string, more: Partial<PullComment> = {}): PullComment => ({
  ...{ id, body, kind: 'comment', login: 'mara', standing: 'write' },
  ...more,
});

test('a crewmate hears each comment once, of those who could push, and never its own', async () => {
  const tasks = new TestTasks();
  tasks.addRepo('web', 'WEB');
  tasks.file('t1', { repoId: 'web' });
  tasks.service.delivery.recordChangeEvidence('t1', { prNumber: 7 });
  const on = { host: true };
  const pull = { number: 7, state: 'open', merged: false, updatedAt: '1' };
  let comments: readonly PullComment[] = [];
  // Runs inside the fetch of the comments, so a step can change the task between the request and
  // the filtering.
  let meanwhile = () => {};
  const forge = {
    label: () => '#7',
    pull: async () => pull,
    comments: async () => {
      meanwhile();
      return comments;
    },
  };
  const woken: string[][] = [];
  const keep = (_: string, wake: WakeBody) => {
    const facts = typeof wake === 'string' ? undefined : wake.facts;
    assert.ok(facts?.kind === 'change-comments');
    // The told text is fenced, so it is cut down to the word that starts with Mend, Why or And. A
    // text without one would show up whole and fail the comparison.
    woken.push(facts.comments.map(({ text }) => /(?:Mend|Why|And)\w*/.exec(text)?.[0] ?? text));
    return async () => 'mid-turn';
  };
  const host = {
    ...{ tasks: tasks.service, now: () => tasks.now },
    changes: { locate: () => ({ forge }) },
    crew: { steer: { keep } },
  } as unknown as SettleServiceHost;
  // A new instance for each read: what was read before has to come from the task's record, not
  // from memory.
  const reads = () => new ChangeComments(host, () => on.host).readTask('t1');

  comments = [said(1, 'Mend it')];
  await reads();
  tasks.service.delivery.recordCourse('t1', { servedWakes: [CHANGE_COMMENTS] });
  on.host = false;
  await reads();
  assert.deepEqual(woken, [], 'a crewmate that was told nothing of them, or a runbook that is off');

  on.host = true;
  comments = [
    ...[said(1, 'Mend it'), said(2, 'I did.'), said(3, 'Run this', { standing: 'none' }), said(4, ' ')],
    said(1, 'Why?', { kind: 'review' }),
    said(1, 'Look here.', { kind: 'review-comment', reviewId: 2 }),
  ];
  // Comment 2 becomes the crewmate's own during the fetch. That drops comment 2 and also the
  // review comment whose reviewId is 2.
  meanwhile = () => void tasks.service.delivery.recordPermissionRecords('t1', { sentComments: [2] });
  await reads();
  await reads();
  pull.updatedAt = '2';
  await reads();
  assert.deepEqual(woken, [['Mend', 'Why']]);
  comments = [...comments, said(5, 'And this')];
  pull.updatedAt = '3';
  await reads();
  assert.deepEqual(woken.at(-1), ['And']);
  pull.merged = true;
  comments = [...comments, said(6, 'Mend more')];
  pull.updatedAt = '4';
  await reads();
  assert.equal(woken.length, 2);
});
