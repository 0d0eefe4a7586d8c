/*
 * Checks the list from its tasks to the drawn groups, then how the keys walk it and how a task's
 * bar is written and read back. One small board feeds all the tests, so a change to it shifts
 * expected counts, stops and bar words alike.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../test/standins/panelModules.ts';
import { taskRow } from '../../../test/standins/taskRow.ts';
import type { ListLook } from './drawnGroups.ts';
import type { NavStop } from './listNav.ts';
import type { PanelTaskBoard } from './taskBoard.ts';
import type { TaskFilter } from './taskFilter.ts';

const { drawnGroupsOf, FIRST_LOOK } = await import('./drawnGroups.ts');
const { nowNavItems, nowNavMove, rovingKey } = await import('./listNav.ts');
const { barSegments, barWords, segmentsOf } = await import('./parts.ts');

const done = { status: 'done', activity: null, closedReason: 'merged' } as const;
const children = { total: 3, closed: 1, closedIds: ['gone'] };
const board: PanelTaskBoard = {
  ...{ at: 0, projects: [] },
  tasks: [
    taskRow('top', { children, createdAt: 1 }),
    taskRow('one', { parentId: 'top', createdAt: 2 }),
    taskRow('two', { parentId: 'top', createdAt: 3, waitingCardId: 'card' }),
    taskRow('last', { createdAt: 4 }),
    taskRow('old', { ...done, closedAt: 1 }),
  ],
  closedLeftOut: { done: { p: ['a', 'b', 'c', 'd'] } },
};
const draw = (look: Partial<ListLook> = {}, filter: Partial<TaskFilter> = {}) =>
  drawnGroupsOf(board, [], { query: '', projectId: null, ...filter }, { ...FIRST_LOOK, ...look });
/**
 * Writes a group as its key, count and state, then its task ids with the fold joined on: an
 * unfolded top reads "topopen".
 */
const words = (groups: ReturnType<typeof draw>) =>
  groups.map(({ group, count, open, rows }) =>
    [group, count, open ? 'open' : 'closed', ...rows.map(({ task, fold = '' }) => task.id + fold)].join(' '),
  );

test('groups and trees stay as they were left, and a search opens them all', () => {
  // The task two waits on a card, so it lists under waiting and not under its parent. Landed
  // counts old and the four left out, which makes 5, but draws none while closed.
  assert.deepEqual(words(draw()), [
    'waiting 1 open two',
    'working 3 open topopen one last',
    'landed 5 closed',
  ]);
  // Folding top hides one, yet the count stays 3, because it is taken before folds are applied.
  assert.deepEqual(words(draw({ folded: ['top'], open: { landed: true } })).slice(1), [
    'working 3 open topfolded last',
    'landed 5 open old',
  ]);
  // The folded parent no longer hides one, and landed counts just old, as a search doesn't add
  // what was left out.
  assert.deepEqual(words(draw({ folded: ['top'] }, { query: 'task o' })), [
    'working 1 open one',
    'landed 1 open old',
  ]);
  const dropped = taskRow('thrown', { ...done, status: 'dropped', closedReason: 'cancelled' });
  const filter = { query: 'thrown', projectId: null };
  // The same task goes in twice, on the board and as older work, and must come out once.
  const found = drawnGroupsOf({ ...board, tasks: [...board.tasks, dropped] }, [dropped], filter, FIRST_LOOK);
  assert.deepEqual(
    words(found),
    ['earlier 1 open thrown'],
    'no group lists it, and the search finds it once',
  );
});

test('the arrows walk the list like a tree', () => {
  const stops = nowNavItems(draw());
  // The kind comes first and then the key it concerns. Controls have no key, which leaves the
  // space at the end of "controls ".
  const walk = (from: string, key: string) => {
    const move = nowNavMove(stops, from, key);
    return (
      move &&
      `${move.kind} ${move.kind === 'focus' ? move.key : move.kind === 'controls' ? '' : move.stop.key}`
    );
  };
  // Waiting and working can't be collapsed and give no stop for a header. Landed is closed and
  // gives only its header, which makes five stops.
  const [two, top, one, last, landed] = stops.map(({ key }) => key);
  assert.ok(two && top && one && last && landed === 'group landed');
  const moves: readonly (readonly [string, string, string | undefined])[] = [
    [two, 'ArrowDown', `focus ${top}`],
    [two, 'ArrowUp', undefined],
    [one, 'ArrowLeft', `focus ${top}`],
    [top, 'ArrowLeft', `close ${top}`],
    [top, 'ArrowRight', 'controls '],
    [landed, 'ArrowRight', `open ${landed}`],
    [last, 'Home', `focus ${two}`],
    [two, 'End', `focus ${landed}`],
    [two, 'x', undefined],
  ];
  for (const [from, key, move] of moves) assert.equal(walk(from, key), move, `${from} ${key}`);

  const without = (...gone: readonly string[]) => stops.filter(({ key }) => !gone.includes(key));
  const near = (now: readonly NavStop[], from?: string) => rovingKey(now, stops, from);
  assert.equal(near(stops, one), one);
  assert.equal(near(without(one), one), last);
  // From last the search goes down first, but last and landed are both gone, so it turns back and
  // finds one just above.
  assert.equal(near(without(last, landed), last), one);
  assert.equal(near(stops), two);
  assert.equal(near([], one), undefined);
});

test('a folded task’s bar reads back as it was written', () => {
  const [top, ...parts] = board.tasks;
  assert.ok(top);
  const segments = segmentsOf(top, parts.slice(0, 2));
  // Of the three children only one and two are passed as rows. The closed one has no row, so
  // nothing follows "done:".
  assert.equal(barWords(segments), 'done: working:one waiting:two');
  assert.deepEqual(barSegments(barWords(segments)), segments);
  assert.deepEqual(barSegments(''), []);
});
