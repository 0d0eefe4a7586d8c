/*
 * Walks one captain through the app window: from a waiting task to the one it waits on, into the
 * knowledge that one used, back again, through dropping it, and to its record once more. The core
 * services set the scene first, with a concept published and used for t1, a commission kept at the
 * model server, and a second task blocked by t1. After that the window does the pressing, and the
 * checks read both the page and the task store.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { EMPTY_FIRST_RUN } from '../src/shared/records/firstRun.ts';
import { CrewHome, serveModels } from './standins/crewHome.ts';
import { untilInFrame } from './standins/frameDocuments.ts';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { openWindow } from './standins/homeWindow.ts';
import { ModelServer } from './standins/modelServer.ts';
import { testFolder } from './standins/testCore.ts';

const folder = repositoriesFolder();
const SHOWN = '[data-stage-entry="shown"]';

test('the captain goes from a waiting task to the one it waits on, drops that one and finds it again', async (t) => {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const userData = testFolder(t);
  serveModels(userData, server);
  const home = await CrewHome.start(userData);
  t.after(() => home.stop());
  const { tasks, knowledge } = home.core.services;
  const crewmate = { kind: 'crewmate', taskId: 't1' } as const;
  const pace = { action: 'publish', requestId: '1', kind: 'concept', title: 'Pace' };
  const [known = assert.fail()] = (await knowledge.record(crewmate, pace)).ids;
  await knowledge.record(crewmate, { action: 'use', requestId: '2', ids: [known] });
  // Taken before the commission, so the request that the commission causes can't slip past it. The
  // page later has to show t1 as Working.
  const atWork = server.hold();
  await home.commission('t1', 'Mend the greeting.', repository(join(folder, 'one'), { 'a.txt': 'a\n' }));
  await atWork.asked;
  const later = { id: 'later', title: 'Print it', prompt: '', repoId: null, blockedBy: ['t1'] };
  tasks.create({ ...later, startPolicy: 'on-request' });
  const key = tasks.get('t1')?.key ?? assert.fail();
  // Two of these words have to become links, and two only look like references.
  tasks.noteProgress('later', `See ${known} for ${key}, not c-nobody or UTF-8.`);

  const { person, until, press } = await openWindow(t, home, { 'amx:app:first-run': () => EMPTY_FIRST_RUN });
  // An absent element gives undefined, which counts as not yet, so the wait goes on. With no place
  // given, the whole shown entry is searched.
  const shows = (words: string, place = '') =>
    until(`document.querySelector('${SHOWN} ${place}')?.textContent.includes(${JSON.stringify(words)})`);
  await home.core.dispatch('amx:tasks:show', ['later']);
  await shows('Print it', '[data-card-title]');
  // The labels of all entry links are joined: had c-nobody become a link too, a second label would
  // break the equality.
  const linked = `[...document.querySelectorAll('[data-amx-entry]')].map((link) => link.ariaLabel).join()`;
  await untilInFrame('[data-amx-entry]', `${linked} === 'Concept ${known}: Pace'`);
  await untilInFrame(
    '[data-amx-entry]',
    `document.querySelector('[data-amx-task]')?.textContent === '${key}'`,
  );
  await shows(`Waiting on ${key}`, '[data-record-attention]');
  // The next step is offered but can't be pressed while t1 is still open.
  assert.equal(
    await person.read(`document.querySelector('${SHOWN} [data-record-slot=next] button').disabled`),
    true,
  );

  await press(key, `${SHOWN} [data-record-attention]`);
  await shows('Task t1', '[data-card-title]');
  await shows('Working', '[data-record-status]');
  await press('Knowledge used', `${SHOWN} [data-record-knowledge]`);
  await press('Pace', `${SHOWN} [data-record-knowledge]`);
  await shows('Knowledge browser', '[data-card-title]');
  await home.core.dispatch('amx:tasks:show', ['t1']);
  await shows('Task t1', '[data-card-title]');
  await press('Drop task', `${SHOWN} [data-record-footer=bar]`);
  await shows('would wait for it in vain', '[data-record-footer=confirm]');
  // The first press only brings up the question. The store must still hold t1 as active until the
  // second press, inside the confirmation.
  assert.equal(tasks.get('t1')?.status, 'active');
  await press('Drop task', `${SHOWN} [data-record-footer=confirm]`);
  await until(`document.querySelector('${SHOWN} [data-card-title]')?.textContent !== 'Task t1'`);
  assert.equal(tasks.get('t1')?.closedReason, 'discarded');

  // Asked for by key this time, not by id: the dropped task must still be found that way.
  await home.core.dispatch('amx:tasks:show', [key]);
  await shows('Dropped', '[data-record-status]');
  await shows('Start again', '[data-record-slot=next]');
});
