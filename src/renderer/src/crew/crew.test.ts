import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { PageStage } from '../../../../test/standins/page.ts';
import type { HomeAnswers } from '../../../../test/standins/standInHome.ts';
import { taskRow } from '../../../../test/standins/taskRow.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { FIRST_CREWMATE_NOTE } from '../../../shared/firstCrewmateNote.ts';
import { type CrewWord, EMPTY_FIRST_RUN } from '../../../shared/records/firstRun.ts';
import { DEFAULT_LAYOUT } from '../../../shared/records/layout.ts';
import type { TaskBoard, TaskView } from '../../../shared/records/taskBoard.ts';
import { PLANES_FORMATION, planeRadius, projectPlane } from '../../../shared/stage/orbit/planes.ts';
import { FIGURE_PX } from './fitCrew.ts';

/**
 * The seq says how new a board is. Tests raise it to place a board before or after a change that
 * was pushed as an event.
 */
const boardOf = (seq: number, tasks: readonly TaskView[]): TaskBoard => ({
  ...{ seq, at: 0, projects: [], links: [] },
  tasks: [...tasks],
});

/**
 * Filled by whichever window notes a word. The pointer test expects exactly one entry, so a test
 * that runs before it must not teach a word.
 */
const taught: CrewWord[] = [];
const answers: HomeAnswers = {
  'amx:settings:appearance:get': () => ({ theme: 'dark' }),
  // Panels would draw meanwhile.
  'amx:settings:layout:get': () => ({ ...DEFAULT_LAYOUT, hiddenPanels: { activity: true, now: true } }),
  'amx:cards:list': () => [],
  'amx:app:first-run': () => EMPTY_FIRST_RUN,
  'amx:app:note-crew-word': (word) => {
    // The answer gives both words a time, whichever of them was sent.
    taught.push(word);
    return { ...EMPTY_FIRST_RUN, workingWordAt: 1, idleWordAt: 1 };
  },
  'amx:tasks:detail': (id) => ({
    ...taskRow(id),
    ...{ parts: [], deliverable: 'change', merging: 'alone', care: 'standard' },
    ...{ activityLog: [], cards: [], asks: [] },
  }),
  'amx:tasks:board': () => boardOf(1, [taskRow('a'), taskRow('b', { activity: 'idle' })]),
};
const moving = new PageStage([], answers);
const still = new PageStage(undefined, answers);
after(() => Promise.all([moving.close(), still.close()]));

/**
 * Marks without data-painted are left out, so a wait on these also waits until the crew has been
 * placed.
 */
const MARKS = '[...document.querySelectorAll(".crew-mark[data-painted] > button")]';
const NAMES = `${MARKS}.map((mark) => mark.ariaLabel).join()`;
/**
 * The canvas as a string, so that two moments can be compared for equality.
 */
const PICTURE = 'document.querySelector(".home-crew").toDataURL()';

test('the captain sees who is out, follows them coming and going, and opens the record of one by keyboard', async () => {
  const { window, person, until } = await moving.open('window');
  await until(`${NAMES} === "Task a,Task b"`);
  await until('document.querySelector(".crew-mark[data-named]")?.textContent === "thinker-2"');

  // No board has a row for c yet, so its mark has neither title nor key to show and is labelled "A
  // part".
  window.push('amx:event', { type: 'task_started', taskId: 'c', title: 'C', machineId: 'm', crewmate: 'C' });
  window.push('amx:event', { type: 'task_changed', taskId: 'a', seq: 5, status: 'done', activity: null });
  // Asked for before both, and answered after them.
  window.push('amx:tasks:board', boardOf(2, [taskRow('a'), taskRow('b')]));
  // The board of seq 2 still lists a and lacks c, yet it neither brings a back nor sends c away: a
  // was done at seq 5, which is newer.
  await until(`${NAMES} === "Task b,A part"`);
  // Seq 6 is newer than the change at 5, so this board counts, and its row gives c a title.
  window.push('amx:tasks:board', boardOf(6, [taskRow('b'), taskRow('c')]));
  await until(`${NAMES} === "Task b,Task c"`);

  const summary = 'document.querySelector("[data-crew-summary]")';
  await person.read(`${MARKS}[0].focus()`);
  await until(`${summary}?.dataset.crewSummary === "b"`);
  // Escape blurs the button, and the blur takes the focus from the crewmate, which ends its
  // summary.
  await person.press('Escape');
  await until(`!${summary}`);
  await person.read(`${MARKS}[1].focus()`);
  await until(`${summary}?.textContent.includes("Task c")`);
  // Enter clicks the focused button, which opens the record. While a record is shown the crew
  // takes no pointer, so no mark may be reached by Tab.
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
  // Inside this test the name hides the after of node:test.
  const after = (ms: number) =>
    person.read(`new Promise((resolve) => setTimeout(() => resolve(${PICTURE}), ${ms}))`);
  // The two are awaited in turn, so the second picture is taken at least 600 ms after the first,
  // not 200.
  assert.equal(await after(400), await after(600));
  await window.close();
});

test('where little room is left the steerwright is as small as its crew, and stays inside its orbit', async () => {
  const { window, person, until } = await still.open('window');
  await until(`${NAMES} === "Task a,Task b"`);
  // Where mark a should sit from the steerwright's middle, in the stage's own units. It can be
  // worked out beforehand because a settled crew doesn't travel.
  const seat = projectPlane(0, PLANES_FORMATION.phase(0), planeRadius(0, [2]));
  for (const height of [800, 460]) {
    await person.resize({ width: 1280, height });
    // The figure must be wider than 170 px in the window of 800 and no wider in that of 460. In
    // both, the way from its middle to the middle of mark a must be the seat's x scaled by the
    // figure's width over FIGURE_PX, within 2 px: figure and orbit shrink together.
    await until(`(() => {
      const [figure, mark] = ['.home-steerwright-figure', '[data-crew-mark=a]']
        .map((selector) => document.querySelector(selector).getBoundingClientRect());
      const far = mark.x + mark.width / 2 - figure.x - figure.width / 2;
      return ${height} > 500 === figure.width > 170 && Math.abs(far - ${seat.x} * figure.width / ${FIGURE_PX}) < 2;
    })()`);
  }
  await window.close();
});

test('the pointer slows the crew and reads a crewmate, until Escape or until it leaves', async () => {
  const { window, person, until } = await moving.open('window');
  await until(`${NAMES} === "Task a,Task b"`);
  const shown = '[...document.querySelectorAll("[data-crew-summary]:not([data-leaving])")]';
  /** A little beside the crewmate's own button. */
  const land = async (id: string, aside: number) => {
    // Read anew at each landing, since the crew moves on. The point is 12 px in from the button's
    // top left corner, and then aside px further right.
    const place = await person.read(`(() => {
      const { x, y } = document.querySelector('[data-crew-mark="${id}"]').getBoundingClientRect();
      return { x: x + 12 + ${aside}, y: y + 12 };
    })()`);
    await person.restAt(place as { x: number; y: number });
  };
  await land('a', 14);
  await until(`${shown}.map(({ dataset }) => dataset.crewSummary).join() === "a"`);
  await person.press('Escape');
  await until(`${shown}.length === 0`);
  await land('a', 12);
  // Waiting for zero summaries would pass at once, so the test gives one time to appear before it
  // looks.
  await person.read('new Promise((resolve) => setTimeout(resolve, 400))');
  assert.equal(await person.read(`${shown}.length`), 0, 'a small move reads nothing again');
  await land('b', 3);
  await until(`${shown}.map(({ dataset }) => dataset.crewSummary).join() === "b"`);
  await person.restAt({ x: 20, y: 400 });
  // Unlike the list above, this counts a summary that is still leaving, so it waits until the
  // element is gone.
  await until('!document.querySelector("[data-crew-summary]")');

  await until('document.querySelector(".crew-state[data-on=true]")?.textContent === "Working"');
  await until('!document.querySelector(".crew-state")');
  // The word was sent home once, and none was sent for b, which is idle.
  assert.deepEqual(taught, ['working']);

  // Another language draws the window anew, and nobody comes or goes for it.
  await person.read('void (document.querySelector(".crew-marks").dataset.old = "")');
  window.push('amx:shell:preferences', {
    appearance: { theme: 'dark', language: 'en-XA' },
    layout: DEFAULT_LAYOUT,
    panels: { enabled: true, offReason: null },
  });
  // The old layer was tagged before the push, so a layer without the tag must be a new element.
  await until('document.querySelector(".crew-marks:not([data-old])")');
  await until(`${NAMES} === "Task a,Task b"`);
  await window.close();
});

test('the first crewmate’s note is alive, and still for whoever asks for that', async () => {
  const note: Card = {
    ...{ id: 'n', kind: 'note', author: 'steerwright', priority: 0, meta: '', status: 'ready', createdAt: 1 },
    ...{ actions: [], lifecycleId: 'n1', offerId: 'o1', seen: true, ...FIRST_CREWMATE_NOTE },
  };
  for (const [stage, moves] of [
    [moving, true],
    [still, false],
  ] as const) {
    const { window, person, until } = await stage.open('window');
    // A blinking caret would make two pictures differ by itself.
    await person.read('void (document.documentElement.style.caretColor = "transparent")');
    const isMoving = async () => {
      await until('document.querySelector("[data-stage-entry=shown] [data-drawn=true]")');
      // Whatever moves as the entry comes up gets time to end, so that only lasting motion tells
      // the two pictures apart.
      await person.read('new Promise((resolve) => setTimeout(resolve, 1500))');
      const before = Buffer.from(await person.picture());
      await person.read('new Promise((resolve) => setTimeout(resolve, 300))');
      return !before.equals(await person.picture());
    };
    // The same note with a plain body comes first. It shows that the rest of the window stands
    // still, so a difference found afterwards comes from the note's own drawing.
    window.push('amx:cards', [{ ...note, body: '<p>Plain</p>' }]);
    assert.equal(await isMoving(), false, 'nothing else moves');
    window.push('amx:cards', [note]);
    await until('document.querySelector("[data-stage-entry=shown] iframe")?.src.startsWith("http")');
    assert.equal(await isMoving(), moves);

    // A frame that has just come up may miss a press.
    const viewed = 'document.querySelector("[data-picture-image]")?.src';
    // Presses again every half second until the viewer has a picture, finding the frame's place
    // each time.
    while (!(await person.read(viewed))) {
      const place = await person.read(`(() => {
        const { x, y } = document.querySelector('[data-stage-entry=shown] iframe').getBoundingClientRect();
        return { x: x + 40, y: y + 70 };
      })()`);
      await (await person.holdAt(place as { x: number; y: number }))();
      await person.read('new Promise((resolve) => setTimeout(resolve, 500))');
    }
    // The address holds the picture's markup percent-encoded, so it is decoded before it is
    // searched. The ellipse must be there and nothing may be hidden, although the live drawing
    // marks the still on the page as covered.
    const picture = decodeURIComponent(String(await person.read(viewed)));
    assert.deepEqual([picture.includes('<ellipse'), picture.includes('visibility:hidden')], [true, false]);
    await window.close();
  }
});
