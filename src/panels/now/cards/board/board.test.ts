/*
 * Checks the logic behind the board with plain task rows and no drawing: which lane and word a
 * task gets, what Find and the projects narrow, where keys and focus go, what a move asks or
 * refuses, and how a kept place is read back. The helpers build on each other: row makes a task,
 * read wraps tasks as the board gets them, and lanes and board turn that into short keys or moves
 * to compare. Times are counted back from a fixed NOW, so no result depends on the clock.
 */
import '../../../../../test/standins/panelModules.ts';
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PanelTaskRow } from '../../taskBoard.ts';
import type { TaskFilter } from '../../taskFilter.ts';
import type { BoardRead } from './boardLanes.ts';
import type { BoardView } from './boardViews.ts';

/**
 * Static imports are all resolved before the first of them runs. Loading these modules with await
 * import lets panelModules.ts run first; the type imports above load nothing.
 */
const { boardChipsOf, boardLaneOf, boardTilesOf, newInBacklog } = await import('./boardLanes.ts');
const { boardMoveOf, menuMovesOf } = await import('./boardMoves.ts');
const { boardNavMove } = await import('./boardNav.ts');
const { FRESH_PLACE, offeredPlace, placeOf } = await import('./boardPlace.ts');
const { drawnLanes, nearestTo, shownTiles, turnTo } = await import('./boardViews.ts');

const DAY = 24 * 60 * 60_000;
const NOW = 100 * DAY;
const ALL: TaskFilter = { query: '', projectId: null };

/**
 * An open task that nothing holds, unless fields say otherwise. The id is the key in lower case,
 * so parents and links are written as w-1 where the lanes show W-1. Fields are spread last and
 * replace whole values: a test that passes flags must give all four.
 */
function row(key: string, fields: Partial<PanelTaskRow> = {}): PanelTaskRow {
  const flags = { blocked: false, held: false, needsYou: false, ready: true };
  return {
    ...{ id: key.toLowerCase(), key, projectId: 'web', parentId: null, kind: 'work', title: key, goal: null },
    ...{ priority: 2, status: 'open', activity: null, closedReason: null, startPolicy: 'on-request', flags },
    ...{ blockedBy: [], blocks: [], children: { total: 0, closed: 0, closedIds: [] }, createdAt: 1 },
    ...{ updatedAt: 1, startedAt: null, closedAt: null, pinnedAt: null, backlogSince: null, assignee: null },
    ...{ model: null, repo: null, delivery: null, outcomeSummary: null, waitingCardId: null },
    executionDeviceId: null,
    ...fields,
  };
}

/**
 * Work that was merged the given number of days before NOW. A lane for recent work takes up to
 * seven days, so 1 lands and 8 does not.
 */
const closed = (key: string, days: number, fields: Partial<PanelTaskRow> = {}) =>
  row(key, { status: 'done', closedReason: 'merged', closedAt: NOW - days * DAY, ...fields });

function read(tasks: readonly PanelTaskRow[], more: Partial<BoardRead> = {}): BoardRead {
  return { at: NOW, projects: [], tasks, ...more };
}

/** Each lane as its keys, with a dash before a part under its parent and the dim word after each. */
function lanes(tasks: readonly PanelTaskRow[], filter = ALL, more: Partial<BoardRead> = {}) {
  // The words are folded into the text so that one comparison covers order, nesting and word. The
  // order of the lanes themselves is not compared, since deepEqual ignores the order of an
  // object's keys.
  const shown = [...boardTilesOf(read(tasks, more), filter)].map(([lane, tiles]) => [
    lane,
    tiles.map(({ task, depth, word }) => `${'- '.repeat(depth)}${task.key}${word ? ` (${word})` : ''}`),
  ]);
  return Object.fromEntries(shown);
}

test('each task stands in one lane, in its order, with one dim word', () => {
  const active = { status: 'active', activity: 'running' } as const;
  const flags = { blocked: true, held: true, needsYou: false, ready: false };
  // W-2 is the newest in the backlog but leads it by priority. W-7 stands under W-1 in the same
  // lane, while the parent of W-6 is in another lane, so W-6 stands alone and names it. W-4 is
  // both blocked and held, and blocked wins. W-10 has the urgent priority but is done, so it gets
  // no word. W-12 closed too long ago and W-13 is a question, so neither has a lane.
  const tasks = [
    row('W-1', { createdAt: 1 }),
    row('W-2', { createdAt: 3, priority: 0 }),
    row('W-3', { createdAt: 0, foundOn: 'W-9' }),
    row('W-4', { startPolicy: 'when-ready', flags }),
    row('W-5', active),
    row('W-6', { parentId: 'w-5' }),
    row('W-7', { parentId: 'w-1' }),
    row('W-8', { ...active, waitingCardId: 'c' }),
    row('', { ...active, id: 'card:hello', waitingCardId: 'hello', priority: 0 }),
    closed('W-10', 1, { priority: 0 }),
    closed('W-11', 0.5, { status: 'dropped', closedReason: 'cancelled' }),
    closed('W-12', 8, { pinnedAt: 1 }),
    closed('W-13', 1, { kind: 'question', closedReason: 'answered' }),
  ];
  assert.deepEqual(lanes(tasks), {
    waiting: ['', 'W-8'],
    backlog: ['W-2 (urgent)', 'W-3 (found on W-9)', 'W-1', '- W-7', 'W-6 (part of W-5)'],
    queued: ['W-4 (blocked)'],
    working: ['W-5'],
    landed: ['W-10'],
    dropped: ['W-11'],
  });
  // Asked directly, because the lanes above just leave out a task without one. Being pinned does
  // not lengthen the seven days.
  assert.equal(boardLaneOf(closed('W-12', 8, { pinnedAt: 1 }), NOW), undefined);
});

/**
 * A tag's id is its name here, so tests can choose a tag by the name they gave it.
 */
const project = (id: string, key: string, tags: readonly string[] = []): BoardRead['projects'][number] => ({
  ...{ id, key, name: key, repos: [], archived: false, tasks: { open: 0, active: 0, closed: 0 } },
  tags: tags.map((name) => ({
    ...{ id: name, name, by: 'captain', projectId: id, description: '', revision: 1, tasks: 0 },
  })),
});

test('Find and the project chip narrow the board, and Find looks further back', () => {
  const tasks = [
    row('WEB-1', { title: 'The captain’s login' }),
    row('WEB-2', { parentId: 'web-1', title: 'Sign in' }),
    row('APP-1', { projectId: 'app' }),
  ];
  // Both closed 40 days ago, far past the seven days, so only words in Find can bring them back,
  // in the earlier lane.
  const older = [closed('WEB-0', 40, { title: 'Login form' }), closed('WEB-9', 40)];
  const find = (query: string, projectId: string | null = null) =>
    lanes(tasks, { query, projectId }, { older });
  // The title has a curly apostrophe and small letters, the query a straight one and capitals: a
  // match must ignore both differences.
  assert.deepEqual(find("CAPTAIN'S"), { backlog: ['WEB-1'] });
  // The parent is filtered out, so the part stands alone. Its parent's key is still known, as keys
  // are taken from all tasks read and not just from those shown.
  assert.deepEqual(find('web-2'), { backlog: ['WEB-2 (part of WEB-1)'] });
  assert.deepEqual(find('login'), { backlog: ['WEB-1'], earlier: ['WEB-0'] });
  assert.deepEqual(find('', 'app'), { backlog: ['APP-1'] });

  const projects = [project('app', 'APP'), project('web', 'WEB'), project('old', 'OLD')];
  const chips = (shown: readonly PanelTaskRow[]) =>
    boardChipsOf(read(shown, { projects })).map(({ label }) => label);
  // OLD has no task with a lane and so gets no chip.
  assert.deepEqual(chips(tasks), ['All projects', 'APP', 'WEB']);
  // Only WEB is left with tiles, and a single project is no choice, so even the chip for all
  // projects goes.
  assert.deepEqual(chips(tasks.slice(0, 2)), []);

  const filed = { foundOn: 'WEB-1', filingNew: true } as const;
  const filings = [
    row('A', filed),
    row('B', { foundOn: 'WEB-1' }),
    row('C', { ...filed, startPolicy: 'when-ready' }),
  ];
  // Only A counts: B is not marked as a new filing, and C starts when ready, which puts it in the
  // queued lane.
  assert.equal(newInBacklog(boardTilesOf(read(filings), ALL)), 1);
});

/** The board with the tiles of each lane below each other, ten pixels apart, and those of the band side by side. */
function board(
  counts: { backlog: number; queued: number; working: number; waiting: number },
  view: BoardView,
) {
  // The place serves as createdAt, so b0 comes first in its lane and the number in an id is its
  // index there.
  const many = (count: number, key: string, fields: Partial<PanelTaskRow>) =>
    Array.from({ length: count }, (_, place) => row(`${key}${place}`, { createdAt: place, ...fields }));
  const tasks = [
    ...many(counts.backlog, 'b', {}),
    ...many(counts.queued, 'q', { startPolicy: 'when-ready' }),
    ...many(counts.working, 'w', { status: 'active' }),
    ...many(counts.waiting, 'y', { status: 'active', waitingCardId: 'c' }),
  ];
  const tiles = boardTilesOf(read(tasks), ALL);
  const draw = (pages = {}) => drawnLanes(view, tiles, pages);
  // Only tiles on the drawn page have a point; for any other id the lookup gives undefined.
  const pointAt = (pages = {}) => {
    const points = draw(pages).flatMap((lane, column) =>
      shownTiles(lane).map(({ task }, place): [string, { x: number; y: number }] => [
        task.id,
        lane.isBand ? { x: place, y: -10 } : { x: column, y: place * 10 },
      ]),
    );
    return (id: string) => new Map(points).get(id);
  };
  return { draw, move: (from: string, key: string) => boardNavMove(draw(), from, key, pointAt()) };
}

test('the keys reach every lane, every row and every page', () => {
  const { move } = board({ backlog: 60, queued: 0, working: 3, waiting: 2 }, 'board');
  // End goes to the last of all 60 tasks. ArrowRight passes the empty queued lane and keeps to the
  // row: b1 at height 10 meets w1, while b9 at 90 gets w2 at 20, the nearest there is. Below the
  // last tile, or on a key that doesn't walk, there is no move.
  const steps = [
    ['b0', 'ArrowDown', 'b1'],
    ['b11', 'ArrowDown', 'b12'],
    ['b0', 'End', 'b59'],
    ['b5', 'Home', 'b0'],
    ['b0', 'ArrowUp', 'y1'],
    ['y0', 'ArrowRight', 'y1'],
    ['y1', 'ArrowDown', 'b0'],
    ['b1', 'ArrowRight', 'w1'],
    ['b9', 'ArrowRight', 'w2'],
    ['w0', 'ArrowLeft', 'b0'],
    ['w2', 'ArrowDown', undefined],
    ['w2', 'a', undefined],
  ] as const;
  for (const [from, key, to] of steps) assert.equal(move(from, key), to, `${key} on ${from}`);
});

test('a lane turns to a task, and the focus stays near one that left', () => {
  const { draw } = board({ backlog: 60, queued: 1, working: 0, waiting: 0 }, 'backlog');
  // Page 9 does not exist, so the lane is drawn at its last page, which is 1 when counted from
  // zero.
  const [list] = draw({ backlog: 9 });
  assert.deepEqual(list?.page, { page: 1, pages: 2 });
  assert.deepEqual(turnTo(draw(), 'b59'), { key: 'backlog', page: 1 });
  // A task still there keeps the focus. For one that left, the index decides: 2 gives b2, and 60
  // is past the end, so the last tile b59 gets it.
  const near = (taskId: string, index: number, pages = {}) =>
    nearestTo(draw(pages), { taskId, key: 'backlog', index });
  assert.equal(near('b3', 3), 'b3');
  assert.equal(near('gone', 2), 'b2');
  assert.equal(near('gone', 60, { backlog: 1 }), 'b59');
  assert.equal(nearestTo(draw(), { taskId: 'gone', key: 'waiting', index: 0 }), undefined);
});

test('a move is asked, or says why it can’t be made', () => {
  const active = { status: 'active', startedAt: 1, activity: 'running' } as const;
  const parent = row('W-1', { children: { total: 1, closed: 0, closedIds: [] } });
  const tasks = [
    parent,
    row('W-2', { parentId: 'w-1' }),
    row('W-3', { startPolicy: 'when-ready' }),
    row('W-4', active),
  ];
  // W-1 blocks W-3, so dropping W-1 has to name W-3 as waiting besides its own part W-2.
  const links = [{ fromId: 'w-1', toId: 'w-3', type: 'blocks' }] as const;
  const move = (
    key: string,
    from: 'backlog' | 'queued' | 'working',
    over: Parameters<typeof boardMoveOf>[2],
  ) => {
    const task = tasks.find((each) => each.key === key);
    assert.ok(task);
    const made = boardMoveOf(task, from, over, { tasks, links });
    // The op or the kind comes before the text, so one comparison checks both what was decided and
    // what is said.
    return made.kind === 'ask' ? `${made.op}: ${made.sentence}` : `${made.kind}: ${made.text}`;
  };
  assert.equal(
    move('W-2', 'backlog', 'queued'),
    'queue-task: Queue W-2? It starts by itself when nothing holds it.',
  );
  assert.equal(move('W-1', 'backlog', 'working'), 'refused: W-1 stays. Its parts do the work.');
  assert.equal(move('W-1', 'backlog', 'backlog'), 'said: W-1 is in Backlog.');
  assert.match(move('W-4', 'working', 'landed'), /^refused: W-4 stays\./);
  assert.match(move('W-4', 'working', 'backlog'), /^unqueue-task: .*crewmate stops/);
  assert.equal(move('W-4', 'working', 'dropped'), 'stop-task: Drop W-4?');
  // Called without the helper, which would flatten the answer to text and lose the review.
  const drop = boardMoveOf(parent, 'backlog', 'dropped', { tasks, links });
  assert.ok(drop.kind === 'ask');
  assert.deepEqual(drop.review, { parts: ['w-2'], waiting: ['w-3'], underway: [] });
  assert.match(drop.sentence, /W-2.*W-3/);
  // The lane the task is in is not offered. The order matters to whoever walks the menu by arrow
  // keys.
  assert.deepEqual(
    menuMovesOf(row('W-5'), 'backlog').map(({ op }) => op),
    ['start-task', 'queue-task', 'drop-task'],
  );
});

test('a project or a tag that is offered no more hides nothing', () => {
  const projects = [project('app', 'APP', ['ios']), project('web', 'WEB')];
  const tasks = [row('APP-1', { projectId: 'app' }), row('WEB-1')];
  const chosen = (place: Partial<typeof FRESH_PLACE>, shown = tasks) => {
    // The tag ios belongs to APP: under WEB the project stays and the tag is cleared. Without
    // APP-1 the project app has no tiles, so both choices fall back to null.
    const now = offeredPlace({ ...FRESH_PLACE, view: 'tags', ...place }, read(shown, { projects }));
    return [now.projectId, now.tagId];
  };
  assert.deepEqual(chosen({ projectId: 'app', tagId: 'ios' }), ['app', 'ios']);
  assert.deepEqual(chosen({ projectId: 'web', tagId: 'ios' }), ['web', null]);
  assert.deepEqual(chosen({ projectId: 'app', tagId: 'gone' }, tasks.slice(1)), [null, null]);
});

test('a place is read as it was kept, whatever else a card holds', () => {
  const place = { ...FRESH_PLACE, query: 'x', view: 'landed', pages: { landed: 2 }, answered: 3 } as const;
  // Going through JSON text shows that the place survives being stored, with nothing lost or
  // changed.
  assert.deepEqual(placeOf(JSON.parse(JSON.stringify(place))), place);
  // Missing, of the wrong type or with unknown values: each reads as a fresh place and none
  // throws.
  for (const kept of [undefined, null, 7, { view: 'x', pages: [], scroll: 'y' }]) {
    assert.deepEqual(placeOf(kept), FRESH_PLACE);
  }
});
