import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { PageStage } from '../../../../test/standins/page.ts';
import type { HomeAnswers } from '../../../../test/standins/standInHome.ts';
import { taskRow } from '../../../../test/standins/taskRow.ts';
import { EMPTY_FIRST_RUN } from '../../../shared/records/firstRun.ts';
import type { TaskBoard, TaskView } from '../../../shared/records/taskBoard.ts';

const boardOf = (seq: number, tasks: readonly TaskView[]): TaskBoard => ({
  ...{ seq, at: 0, projects: [], links: [] },
  tasks: [...tasks],
});

const answers: HomeAnswers = {
  'amx:settings:appearance:get': () => ({ theme: 'dark' }),
  'amx:cards:list': () => [],
  'amx:app:first-run': () => EMPTY_FIRST_RUN,
  'amx:tasks:detail': (id) => ({ ...taskRow(id), activityLog: [], cards: [], asks: [] }),
  'amx:tasks:board': () => boardOf(1, [taskRow('a'), taskRow('b', { activity: 'idle' })]),
};
const moving = new PageStage([], answers);
const still = new PageStage(undefined, answers);
after(() => Promise.all([moving.close(), still.close()]));

const MARKS = '[...document.querySelectorAll(".crew-mark[data-painted] > button")]';
const NAMES = `${MARKS}.map((mark) => mark.ariaLabel).join()`;
const PICTURE = 'document.querySelector(".home-crew").toDataURL()';

test('the captain sees who is out, follows them coming and going, and opens the record of one by keyboard', async () => {
  const { window, person, until } = await moving.open('window');
  await until(`${NAMES} === "Task a,Task b"`);
  await until('document.querySelector(".crew-mark[data-named]")?.textContent === "thinker-2"');

  window.push('amx:event', { type: 'task_started', taskId: 'c', title: 'C', machineId: 'm', crewmate: 'C' });
  window.push('amx:event', { type: 'task_changed', taskId: 'a', seq: 5, status: 'done', activity: null });
  // Asked for before both, and answered after them.
  window.push('amx:tasks:board', boardOf(2, [taskRow('a'), taskRow('b')]));
  await until(`${NAMES} === "Task b,A part"`);
  window.push('amx:tasks:board', boardOf(6, [taskRow('b'), taskRow('c')]));
  await until(`${NAMES} === "Task b,Task c"`);

  const summary = 'document.querySelector("[data-crew-summary]")';
  await person.read(`${MARKS}[0].focus()`);
  await until(`${summary}?.dataset.crewSummary === "b"`);
  await person.press('Escape');
  await until(`!${summary}`);
  await person.read(`${MARKS}[1].focus()`);
  await until(`${summary}?.textContent.includes("Task c")`);
  await person.press('Enter');
  await until('document.querySelector("[data-stage-entry=shown]")');
  assert.equal(await person.read(`${MARKS}.every((mark) => mark.tabIndex === -1)`), true);
  await window.close();
});

test('with less motion asked for the crew stands still, also after somebody came', async () => {
  const { window, person, until } = await still.open('window');
  await until(`${NAMES} === "Task a,Task b"`);
  window.push('amx:event', { type: 'task_started', taskId: 'c', title: 'C', machineId: 'm', crewmate: 'C' });
  await until(`${NAMES} === "Task a,Task b,A part"`);
  const after = (ms: number) =>
    person.read(`new Promise((resolve) => setTimeout(() => resolve(${PICTURE}), ${ms}))`);
  assert.equal(await after(400), await after(600));
  await window.close();
});
