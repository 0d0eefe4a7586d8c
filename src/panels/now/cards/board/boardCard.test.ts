/*
 * Drives the real board card in a page by keys, clicks and a drag, and waits for what the captain
 * would see. Three variables are shared with the answers given to the page: board is what it
 * reads, ran collects each move it sends, and answer is what such a move gets back. It is one long
 * walk in which each step starts from the focus, view and tasks the last one left, so steps can't
 * be reordered or dropped alone.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { readInFrame, untilInFrame } from '../../../../../test/standins/frameDocuments.ts';
import { CALM, PageStage } from '../../../../../test/standins/page.ts';
import type { HomeAnswers } from '../../../../../test/standins/standInHome.ts';
import { taskRow } from '../../../../../test/standins/taskRow.ts';
import type { TaskBoard, TaskView } from '../../../../shared/records/taskBoard.ts';

/**
 * Rising createdAt keeps B-0 first and B-59 last while their priorities are equal. What make
 * returns overrides the rest.
 */
const many = (count: number, key: string, make: (place: number) => Partial<TaskView>) =>
  Array.from({ length: count }, (_, place) =>
    taskRow(`${key}-${place}`, { key: `${key}-${place}`, createdAt: place, ...make(place) }),
  );
const open = { status: 'open', activity: null, startedAt: null, startPolicy: 'on-request' } as const;
const done = { status: 'done', closedReason: 'merged', activity: null } as const;
/**
 * Replaced as a whole by each change. The D tasks closed at 0 to 299 and the board is read at
 * 1000, so all 300 count as recently closed.
 */
let board: TaskBoard = {
  ...{ seq: 1, at: 1_000, projects: [], links: [] },
  tasks: [
    ...many(60, 'B', () => open),
    ...many(300, 'D', (place) => ({ ...done, closedAt: place })),
    ...many(2, 'W', () => ({})),
  ],
};
const ran: unknown[] = [];
let answer: { ok: boolean; text?: string } = { ok: true };
/**
 * Functions, so each request gets the board and the answer as they are at that moment.
 */
const answers: HomeAnswers = {
  'amx:tasks:board': () => board,
  'amx:cards:list': () => [],
  'amx:feed:recent': () => [],
  'amx:plugins:db': () => ({}),
  'amx:task:run': (...asked) => {
    ran.push(asked);
    return answer;
  },
};
const stage = new PageStage(CALM, answers);
after(() => stage.close());

test('the board is walked and its tasks are moved by keys alone, while others move them too', async () => {
  const { window, person, until } = await stage.open('window');
  const inBoard = (expression: string) => readInFrame('.board', expression);
  // Boolean turns a found element or null into a plain true or false.
  const untilIn = (expression: string) => untilInFrame('.board', `Boolean(${expression})`);
  const holds = (key: string) =>
    untilIn(`document.activeElement.matches('[data-board-tile="${key}"] [data-board-open]')`);
  const says = (words: string) =>
    untilIn(`document.querySelector('.board-foot').innerText.includes('${words}')`);
  const count = (view: string, tasks: number) =>
    untilIn(
      `document.querySelector('[data-board-view-tab=${view}] .kit-tab-count').innerText === '${tasks}'`,
    );
  const walk = async (...keys: readonly string[]) => {
    for (const key of keys) await person.press(key);
  };
  /** Another surface changes a task. */
  const change = (id: string, fields: Partial<TaskView>) => {
    // The new board is kept and pushed, with seq one higher, so a later read gives the same tasks
    // as the push.
    const tasks = board.tasks.map((task) => (task.id === id ? { ...task, ...fields } : task));
    board = { ...board, seq: board.seq + 1, tasks };
    window.push('amx:tasks:board', board);
  };

  await until(`document.querySelector('[data-panel-button="board"]')`);
  await person.click('[data-panel-button="board"]');
  await holds('B-0');
  // Priority 3 sorts B-0 behind the others. No key has walked the board yet, so the focus is
  // expected on B-1, the new first tile.
  change('B-0', { priority: 3 });
  await holds('B-1');
  change('B-0', { priority: 2 });
  await untilIn(`document.querySelector('[data-board-tile]').dataset.boardTile === 'B-0'`);
  // Home comes first so that the walk starts from a known tile.
  await walk('Home', 'ArrowRight');
  await holds('W-0');
  await walk('ArrowLeft', 'End');
  await holds('B-59');

  // From the last page of the list a task leaves by the menu: Open, Start now, Queue.
  await inBoard(`document.querySelector('[data-board-view-tab=backlog]').click()`);
  await untilIn(`document.querySelector('[data-board=backlog]')`);
  await walk('Home');
  await holds('B-0');
  await walk('End');
  await holds('B-59');
  // Space opens the menu on Open, two steps down reach Queue, and Enter chooses it.
  await walk(' ', 'ArrowDown', 'ArrowDown', 'Enter');
  await untilIn(`document.activeElement.matches('[data-board-confirm=queue-task] [data-board-act=go]')`);
  // Choosing a move only asks. Nothing may be sent before Go.
  assert.deepEqual(ran, []);
  await walk('Enter');
  await says('B-59 is queued');
  assert.deepEqual(ran, [['B-59', 'queue-task', undefined, { panel: 'Tasks' }]]);
  // The answer alone moves nothing; the task leaves the backlog when the changed board arrives.
  // B-59 was last, so the focus falls to the new last tile.
  change('B-59', { startPolicy: 'when-ready' });
  await holds('B-58');
  await count('backlog', 59);

  await walk('Home', 'ArrowDown');
  await holds('B-1');
  // Moved from elsewhere while it has the focus: B-2 takes over its place, and the foot tells
  // where B-1 went.
  change('B-1', { startPolicy: 'when-ready' });
  await holds('B-2');
  await says('B-1 moved to Queued');
  await count('backlog', 58);

  // What changes under a question takes the question back, and a refusal is told.
  await walk(' ', 'ArrowDown', 'Enter');
  await untilIn(`document.querySelector('[data-board-confirm=start-task]')`);
  change('B-2', { priority: 3 });
  await untilIn(`!document.querySelector('[data-board-confirm]')`);
  await untilIn(`document.querySelector('[data-board-live=refused]').innerText.includes('B-2')`);
  // Set before Go is pressed, since the answer is read when the move is sent.
  answer = { ok: false, text: 'The disk is full.' };
  await walk('Home', ' ', 'ArrowDown', 'Enter');
  await untilIn(`document.activeElement.matches('[data-board-act=go]')`);
  await walk('Enter');
  await says('The disk is full.');
  await holds('B-0');
  // The queueing of B-59 and the refused start of B-0. The question about B-2 was taken back and
  // sent nothing.
  assert.equal(ran.length, 2);

  // Dragged over a lane a task tells what would happen, and asks once it is let go.
  await inBoard(`document.querySelector('[data-board-view-tab=board]').click()`);
  await untilIn(`document.querySelector('[data-board=board]')`);
  // What Find finds in other views isn't called nothing.
  const findOnBoard = async (words: string) => {
    await inBoard(`document.querySelector('[data-board-find] input').select()`);
    await inBoard(`document.querySelector('[data-board-find] input').focus()`);
    // An editing command changes the selected text as typing does and fires the input event that a
    // value set by script would not.
    await inBoard(`document.execCommand('${words === '' ? 'delete' : 'insertText'}', false, '${words}')`);
  };
  await findOnBoard('D-299');
  // Waiting for the count shows that Find has taken effect, so the single look at the text below
  // can't come too early.
  await count('landed', 1);
  assert.equal(await inBoard(`document.querySelector('.board-body').innerText.includes('No task')`), false);
  await findOnBoard('nothing');
  await untilIn(`document.querySelector('.board-body').innerText.includes('No task matches “nothing”')`);
  await findOnBoard('');
  await untilIn(`document.querySelector('[data-board-tile="B-0"]')`);
  // The pointer works in the outer page but the tile is measured inside the frame, so the frame's
  // corner is added. With the frame at 100 and a tile at 20 that is 40 wide, x is 100 + 20 + 20 =
  // 140.
  const middleOf = async (selector: string) => {
    const box = (element: string) => `(({ x, y, width, height }) => [x, y, width, height])
      (document.querySelector('${element}').getBoundingClientRect())`;
    const [left = 0, top = 0] = (await person.read(box('[data-response-card=panel] iframe'))) as number[];
    const [x = 0, y = 0, width = 0, height = 0] = (await inBoard(box(selector))) as number[];
    return { x: left + x + width / 2, y: top + y + height / 2 };
  };
  const letGo = await person.holdAt(await middleOf('[data-board-tile="W-0"] [data-board-open]'));
  await person.dragTo(await middleOf('[data-board-lane=queued]'));
  await person.dragTo(await middleOf('[data-board-tile="B-0"]'));
  // Checked while the pointer is still held; the question on the tile may come only after letting
  // go.
  await says('Put W-0 back into the backlog?');
  await letGo();
  await untilIn(`document.querySelector('[data-board-tile="W-0"] [data-board-confirm=unqueue-task]')`);

  // Escape takes the question back, then leaves the page for its card, and closes that.
  await untilIn(`document.activeElement.matches('[data-board-act]')`);
  await walk('Escape');
  await untilIn(`!document.querySelector('[data-board-confirm]')`);
  // Still the two from before: taking the question back sends nothing.
  assert.equal(ran.length, 2);
  // The number of Escapes is left open. Each one gets 200 ms to take effect before the card is
  // looked for again.
  while (await person.read(`document.querySelector('[data-response-card=panel]') !== null`)) {
    await walk('Escape');
    await new Promise((resolve) => setTimeout(resolve, 200));
  }
  await window.close();
});
