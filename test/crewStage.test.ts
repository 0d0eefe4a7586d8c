/*
 * Checks that the stage shows a mark for each crewmate while its task is open. The model's answers
 * are held back, so the tasks stay at work until the test closes them, and the window is read
 * through the labels of its painted marks. The first task is commissioned before the window opens
 * and the others after it, which covers both the first picture and later changes.
 */
import { join } from 'node:path';
import { test } from 'node:test';
import { EMPTY_FIRST_RUN } from '../src/shared/records/firstRun.ts';
import { CrewHome, serveModels } from './standins/crewHome.ts';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { openWindow } from './standins/homeWindow.ts';
import { ModelServer } from './standins/modelServer.ts';
import { testFolder } from './standins/testCore.ts';

const folder = repositoriesFolder();
/**
 * Joins the labels of the painted marks in document order, for example 'Task t1,Task t2'.
 * Comparing the whole text also catches a mark too many or in the wrong place.
 */
const OUT = `[...document.querySelectorAll('.crew-mark[data-painted] > button')].map((mark) => mark.ariaLabel).join()`;

test('crewmates show on the stage as long as they are out on a task', async (t) => {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const userData = testFolder(t);
  serveModels(userData, server);
  const home = await CrewHome.start(userData);
  t.after(() => home.stop());
  const { tasks } = home.core.services;
  const project = repository(join(folder, 'one'), { 'greeting.txt': 'Hello\n' });
  // Takes one held answer for each task before the first is commissioned, so that no turn can end
  // early.
  const works = ['t1', 't2', 't3'].map(() => server.hold());
  await home.commission('t1', 'Mend the greeting.', project);
  const { person, until } = await openWindow(t, home, { 'amx:app:first-run': () => EMPTY_FIRST_RUN });
  // The note on the first crewmate covers the stage.
  await until(`document.querySelector('[data-stage-entry="shown"] [data-card-leave]')`);
  await person.read(`document.querySelector('[data-stage-entry="shown"] [data-card-leave]').click()`);
  await until(`!document.querySelector('[data-stage-entry="shown"]')`);
  await until(`${OUT} === 'Task t1'`);
  await home.commission('t2', 'Greet in French.', project);
  await home.commission('t3', 'Greet in Greek.', project);
  await until(`${OUT} === 'Task t1,Task t2,Task t3'`);

  await person.read(`document.querySelector('[data-crew-mark="t3"]').focus()`);
  await until(`document.querySelector('[data-crew-summary="t3"]')?.textContent.includes('Working')`);
  // One task is done and one is dropped: either way of closing has to take the mark away, while
  // the third, whose answer is still held, keeps its own.
  tasks.close('t1', { status: 'done', reason: 'finished', actor: 'steerwright' });
  tasks.close('t2', { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  await until(`${OUT} === 'Task t3'`);
  for (const { release } of works) release('Done.');
});
