import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { becomesInFrame, readInFrame } from '../../../test/standins/frameDocuments.ts';
import { CALM, PageStage } from '../../../test/standins/page.ts';
import { PATIENCE_MS } from '../../../test/standins/patience.ts';
import type { HomeAnswers } from '../../../test/standins/standInHome.ts';
import { taskRow } from '../../../test/standins/taskRow.ts';
import type { Card } from '../../shared/cards/card.ts';

const open = { status: 'open', activity: null, startedAt: null } as const;
const ran: unknown[] = [];
/**
 * The kept look opens the backlog, which is closed at first, because a closed group draws no rows
 * to point at. Running a task always fails here, which gives the row a refusal to show.
 */
const answers: HomeAnswers = {
  'amx:tasks:board': () => ({
    ...{ seq: 1, at: 0, projects: [], links: [] },
    tasks: [
      taskRow('run'),
      ...Array.from({ length: 12 }, (_, place) => taskRow(`q${place}`, open)),
      taskRow('later', { ...open, startPolicy: 'on-request' }),
    ],
  }),
  'amx:feed:recent': () => [],
  'amx:plugins:db': () => ({ value: { open: { backlog: true }, folded: [], byTag: false } }),
  'amx:cards:minimize': (...asked) => {
    ran.push(asked);
    return { ok: true };
  },
  'amx:task:run': (...asked) => {
    ran.push(asked.slice(0, 2));
    return { ok: false, text: 'No model is free.' };
  },
};
const stage = new PageStage(CALM, answers);
after(() => stage.close());

test('a row offers what it can under the pointer, without moving, and says why something was refused', async () => {
  const { window, person } = await stage.open('window');
  const read = (expression: string) => readInFrame('[data-now-groups]', expression);
  const becomes = (expression: string, value: unknown) =>
    becomesInFrame('[data-now-groups]', expression, value);
  // A box inside the iframe is measured from the frame's own corner, so the frame's offset is
  // added: a middle of [50, 20] in a frame at [300, 100] gives x 350 and y 120.
  const placeOf = async (selector: string) => {
    const middle = `(({ x, y, width, height }) => [x + width / 2, y + height / 2])`;
    const [x, y] = Object(
      await read(`${middle}(document.querySelector('${selector}').getBoundingClientRect())`),
    );
    const frame = await person.read(
      `(({ x, y }) => [x, y])(document.querySelector('[data-side-panel="now"] iframe').getBoundingClientRect())`,
    );
    return { x: x + Object(frame)[0], y: y + Object(frame)[1] };
  };
  // A press reaches the home some time later, so this looks every 30 ms and fails after
  // PATIENCE_MS instead of waiting forever.
  const hasRun = async (count: number) => {
    for (const end = Date.now() + PATIENCE_MS; ran.length < count; ) {
      assert.ok(Date.now() < end, `${count} asked of the home`);
      await new Promise((resolve) => setTimeout(resolve, 30));
    }
  };
  const aside: Card = {
    ...{
      id: 'host:hello',
      author: 'host',
      priority: 40,
      title: 'Hello',
      meta: '',
      body: '',
      status: 'ready',
    },
    ...{ actions: [{ id: 'ok', label: 'OK', variant: 'primary' }], createdAt: 1, minimized: true },
  };
  window.push('amx:cards', [aside]);
  await becomes(
    `document.querySelector('[data-now-row="card:host:hello"] [data-now-title]')?.textContent`,
    'Hello',
  );

  const boxes = `JSON.stringify([...document.querySelectorAll('[data-now-row], [data-now-title]')]
    .map((each) => Object.values(each.getBoundingClientRect().toJSON())))`;
  // Measured only after the pushed card is drawn, as its new row could itself move the others.
  const still = await read(boxes);
  // The pointer rests on all twelve rows in turn. Expecting q11 alone afterwards also proves that
  // the rows before it are no longer lit.
  for (let place = 0; place < 12; place += 1)
    await person.restAt(await placeOf(`[data-now-row="q${place}"]`));
  await becomes(
    `[...document.querySelectorAll('[data-now-lit]')].map((row) => row.dataset.nowRow).join()`,
    'q11',
  );
  assert.equal(await read(boxes), still);
  assert.equal(await read(`document.querySelector('[data-now-controls]').textContent`), '', 'only a pin');
  await person.restAt(await placeOf('[data-now-row="card:host:hello"]'));
  await becomes(`document.querySelector('[data-now-controls]')`, null);

  // A card that was put aside comes back.
  await (await person.holdAt(await placeOf('[data-now-row="card:host:hello"]')))();
  // Waiting for this call before the next press keeps the order in which the calls are compared
  // below.
  await hasRun(1);

  await person.restAt(await placeOf('[data-now-row="later"]'));
  await becomes(`document.querySelector('[data-now-start]')?.dataset.nowStart`, 'later');
  await (await person.holdAt(await placeOf('[data-now-start]')))();
  await becomes(`document.querySelector('[data-now-said]')?.textContent`, 'LATER: No model is free.');
  assert.deepEqual(ran, [
    ['host:hello', false],
    ['later', 'start-task'],
  ]);
  await window.close();
});
