import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { EMPTY_FIRST_RUN } from '../src/shared/records/firstRun.ts';
import { commit, git } from './standins/gitRepos.ts';
import { openWindow } from './standins/homeWindow.ts';
import { mergingHome } from './standins/mergingHome.ts';
import { JPEG } from './standins/smallMedia.ts';

const CARD = 'card-t1-meter';
const STORY = {
  title: 'fix: steady the meter',
  why: ['It jumped on every reading.'],
  whatChanged: ['The reading is averaged over two seconds.'],
  before: ['It showed 12.48, 12.91 and 12.37.'],
  after: ['It shows 12.6.'],
  views: [{ file: 'shot.jpg', caption: 'The meter at rest', side: 'after' }],
};

test('a crewmate takes its change to one card, which follows a later push and merges on one click', async (t) => {
  const home = await mergingHome(t);
  const { web, services, server } = home;
  const { task, head, number } = await home.delivers('t1', { 'meter.txt': 'steady' });
  // The story's view names shot.jpg, so the picture has to lie in the worktree before the model
  // shows the card.
  writeFileSync(join(task.worktreeDir, 'shot.jpg'), JPEG);
  web.check(head, { name: 'test', conclusion: 'success' });
  server.answer({ calls: [{ name: 'show_merge_card', args: { id: 'meter', story: STORY } }] }, 'Done.');
  await services.supervisor.members.steer.steerCrewmate('t1', 'Show it.', 'steerwright');
  const shown = () => services.cards.shown(CARD);
  // With no card at all, awaiting is undefined too, so the second half is what proves that a card
  // exists.
  await home.home.until(() => shown()?.awaiting === undefined && shown() !== undefined);
  assert.match(shown()?.body ?? '', /The meter at rest/);
  assert.match(web.pulls[0]?.body ?? '', /It jumped on every reading/);

  // The story still says it right, so the app publishes it anew at the new version.
  const next = commit(task.worktreeDir, { 'meter.txt': 'steadier' }, 'Steadier');
  git(task.worktreeDir, 'push', '-q', web.dir, `HEAD:${task.branch}`);
  web.check(next, { name: 'test', conclusion: 'success' });
  await services.settling.checks.checkOverall('t1');
  await home.home.until(() => shown()?.headSha === next && shown()?.actions[0]?.id === 'merge');

  // A reply under it sends it back, and the answer brings it back with its one button.
  server.answer(({ turns }) => {
    // The message number is taken from the words the model is given: "It is message 3 there" makes
    // answers_message 3.
    const [, message] = /It is message (\d+) there/.exec(turns.at(-1)?.text ?? '') ?? [];
    const args = { id: 'meter', reply: 'It is steady by then.', answers_message: Number(message) };
    return { calls: [{ name: 'show_merge_card', args }] };
  }, 'Answered.');
  await home.home.core.dispatch('amx:cards:reply', [CARD, 'Why two seconds?']);
  assert.equal(shown()?.awaiting, 'answer');
  await home.home.until(() => shown()?.awaiting === undefined);
  assert.deepEqual(
    [services.cards.thread(CARD).messages.at(-1)?.text, shown()?.actions.map(({ id }) => id)],
    ['It is steady by then.', ['merge', 'decline']],
  );

  const { press } = await openWindow(t, home.home, { 'amx:app:first-run': () => EMPTY_FIRST_RUN });
  services.cards.showOpenCard(CARD);
  await press('Merge the pull request');
  await home.home.until(() => services.tasks.get('t1')?.status === 'done');
  // A task can be done while its settling still holds it, so this waits until nobody holds t1
  // before the record is read.
  while (services.settling.exclusion.holder('t1') !== undefined) await setTimeout(20);
  const { closedReason, delivery } = services.tasks.get('t1') ?? {};
  // The receipt has to name the pushed commit, not the one the card was first shown for.
  assert.deepEqual([closedReason, delivery?.mergeAuthorization?.receipt?.head], ['merged', next]);
  assert.equal(web.pulls.find((pull) => pull.number === number)?.state, 'closed');
});
