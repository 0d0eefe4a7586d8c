import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CALM, PageStage } from '../../../../../test/standins/page.ts';
import type { HomeAnswers } from '../../../../../test/standins/standInHome.ts';
import { taskRow } from '../../../../../test/standins/taskRow.ts';
import type { Card } from '../../../../shared/cards/card.ts';
import { EMPTY_FIRST_RUN } from '../../../../shared/records/firstRun.ts';
import { DEFAULT_LAYOUT, type Layout, layoutSchema } from '../../../../shared/records/layout.ts';

/**
 * Starts with a hidden panel, to show later that saving the focus leaves the other choices alone.
 */
let layout: Layout = { ...DEFAULT_LAYOUT, hiddenPanels: { knowledge: true } };
const PROJECTS = ['Harbour', 'Lighthouse', 'Tides', 'Almanac of the northern seas', 'Pilot boats', 'Signals'];
const card = (id: string, taskId: string): Card => ({
  ...{ id, taskId, title: id, author: 'steerwright', priority: 30, meta: '', body: '<p>Words</p>' },
  ...{ actions: [], status: 'ready', createdAt: 1, lifecycleId: id },
});
const answers: HomeAnswers = {
  'amx:settings:appearance:get': () => ({ theme: 'dark' }),
  'amx:settings:layout:get': () => layout,
  'amx:settings:layout:set': (wanted) => {
    // Parsed by the layout's own schema, so a layout that does not match it fails here.
    layout = layoutSchema.parse(wanted);
    return layout;
  },
  'amx:app:first-run': () => EMPTY_FIRST_RUN,
  'amx:cards:list': () => [card('Tide tables', 'tide'), card('Lamp oil', 'lamp')],
  'amx:tasks:board': () => ({
    ...{ seq: 1, at: 0, links: [] },
    projects: PROJECTS.map((name) => ({
      ...{ id: name, key: name.slice(0, 3).toUpperCase(), name, repos: [], archived: false, tags: [] },
      tasks: { open: 0, active: 0, closed: 0 },
    })),
    tasks: [
      taskRow('tide', { projectId: 'Tides', waitingCardId: 'Tide tables' }),
      taskRow('lamp', { projectId: 'Lighthouse' }),
      taskRow('wick', { projectId: 'Lighthouse' }),
    ],
  }),
};
const stage = new PageStage(CALM, answers);
after(() => stage.close());

const CONTROL = 'document.querySelector("[data-project-focus]")';
const FOCUS = 'document.activeElement.dataset.pfId';
/**
 * Joins the titles of the shown entry, so a single title means that one card is in front.
 */
const TITLES =
  '[...document.querySelectorAll("[data-stage-entry=shown] [data-card-title]")].map((e) => e.textContent).join()';

test('the captain focuses the window on a project by keyboard, and reads only its cards', async () => {
  // Narrow enough that not all six projects fit, which brings out the menu button.
  const { window, person, until } = await stage.open('window', '', { width: 1040, height: 640 });
  const command = (id: string) => window.push('amx:keyboard:command', { command: id });
  await until(`${CONTROL}?.textContent === 'All projects' && ${TITLES} === 'Tide tables'`);
  command('projects.focus');
  await until(`${CONTROL}.dataset.projectFocus === 'open' && ${FOCUS} === 'all'`);
  const pills: unknown = await person.read(
    `[...${CONTROL}.querySelectorAll('[data-pf-id]')].map((pill) => [pill.textContent, 'pfQuiet' in pill.dataset])`,
  );
  // The figures follow the name without a space: 12 is one waiting task and two that are worked
  // on, not twelve. Harbour has no task and is quiet. The other four projects are in the menu.
  assert.deepEqual(pills, [
    ['All projects12', false],
    ['Harbour', true],
    ['Lighthouse2', false],
  ]);
  // The focus begins on the first pill, so the left arrow wraps round to the last one that is
  // shown, and the right arrow wraps back.
  for (const [key, stop] of [
    ['ArrowLeft', 'Lighthouse'],
    ['ArrowRight', 'all'],
    ['End', 'Lighthouse'],
    ['Home', 'all'],
  ] as const) {
    await person.press(key);
    await until(`${FOCUS} === '${stop}'`);
  }

  await person.click('[data-pf-more]');
  await until('document.activeElement.role === "menuitemradio"');
  // The first Escape closes the menu and returns the focus to its button with the row still open;
  // the second closes the row.
  await person.press('Escape');
  await until(`'pfMore' in document.activeElement.dataset && ${CONTROL}.dataset.projectFocus === 'open'`);
  await person.press('Escape');
  await until(`${CONTROL}.dataset.projectFocus === 'closed' && ${CONTROL}.contains(document.activeElement)`);

  // The focus is on the closed pill, so Enter opens the row again. End then reaches Lighthouse,
  // and the second Enter picks it.
  await person.press('Enter');
  await until(`${FOCUS} === 'all'`);
  await person.press('End');
  await person.press('Enter');
  await until(`${CONTROL}.textContent === 'Lighthouse' && ${TITLES} === 'Lamp oil'`);
  // The choice has reached the saved layout, and the hidden panel is still there.
  assert.deepEqual(layout, {
    ...DEFAULT_LAYOUT,
    hiddenPanels: { knowledge: true },
    focusedProjectId: 'Lighthouse',
  });
  command('projects.show-all');
  // With all projects shown, both cards are in the stack again, and the pager returns.
  await until(`${CONTROL}.textContent === 'All projects' && document.querySelector('[data-card-pager]')`);
});
