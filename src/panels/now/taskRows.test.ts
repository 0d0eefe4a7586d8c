/*
 * Checks how the panel's tasks are grouped, nested, filtered, counted and worded by calling plain
 * functions, without drawing anything. Small builders make rows and projects from a few overrides,
 * and most tests pass them through rowsOf. The helper listed then flattens the resulting map to
 * one string a group, so that a single comparison covers order, depth and the home of a pinned
 * row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../test/standins/panelModules.ts';
import { taskRow } from '../../../test/standins/taskRow.ts';
import type { ListedGroupKey } from './listedGroups.ts';
import type { PanelProject, PanelTaskBoard, PanelTaskRow } from './taskBoard.ts';
import type { TaskFilter } from './taskFilter.ts';

/**
 * Static imports are evaluated before the body of a module, wherever they stand in it. Loading
 * these with await import makes them wait until panelModules.ts has run.
 */
const { leftOutDone } = await import('./taskBoard.ts');
const { NO_TAG } = await import('./taskFilter.ts');
const { earlierRowsOf, rowsOf } = await import('./taskRows.ts');
const { projectChipsOf, tagChipsOf } = await import('./taskChips.ts');
const { tagGroupsOf } = await import('./tagGroups.ts');
const { byStatusGroupsOf, byTagGroupsOf, shownTaskIds } = await import('./listedGroups.ts');
const { wordOf } = await import('./taskWords.ts');

const ALL: TaskFilter = { query: '', projectId: null };
const FLAGS = { blocked: false, held: false, needsYou: false, ready: false };

const open = (id: string, more: Partial<PanelTaskRow> = {}) =>
  taskRow(id, { status: 'open', activity: null, startedAt: null, ...more });
const done = (id: string, more: Partial<PanelTaskRow> = {}) =>
  taskRow(id, { status: 'done', activity: null, closedReason: 'merged', closedAt: 1, ...more });
const part = { parentId: 'top' };
const tag = (name: string) => ({ id: name, name, by: 'captain' as const });
/**
 * The id is the key in lower case, so tasks refer to project('WEB') as 'web'. A tag's id equals
 * its name, which lets a filter say { tag: 'ios' }.
 */
const project = (key: string, tags: readonly string[] = []): PanelProject => ({
  ...{ id: key.toLowerCase(), key, name: key, archived: false, repos: [key] },
  tags: tags.map((name) => ({ ...tag(name), projectId: key, description: '', revision: 1, tasks: 0 })),
  tasks: { open: 0, active: 0, closed: 0 },
});

/** Each group with its rows, a dash before a part for each level, and in brackets where a pinned one comes from. */
function listed(tasks: readonly PanelTaskRow[], filter: Partial<TaskFilter> = {}) {
  // rowsOf leaves out groups without rows, so a deepEqual on the whole result also proves that no
  // other group came up.
  const rows = rowsOf({ tasks }, { ...ALL, ...filter });
  return Object.fromEntries(
    [...rows].map(([group, each]) => [
      group,
      each
        .map(({ task, depth, home }) => `${'-'.repeat(depth)}${task.id}${home ? ` (${home})` : ''}`)
        .join(' '),
    ]),
  );
}

test('tasks list by what they wait for, the most urgent first', () => {
  const onRequest = { startPolicy: 'on-request' } as const;
  const groups = listed([
    taskRow('runs'),
    taskRow('asks', { waitingCardId: 'card' }),
    taskRow('waits', { flags: { ...FLAGS, needsYou: true } }),
    taskRow('back', { backlogSince: 1 }),
    open('late', { createdAt: 5 }),
    open('urgent', { createdAt: 9, priority: 1, flags: { ...FLAGS, blocked: true } }),
    open('old', { createdAt: 1, flags: { ...FLAGS, held: true } }),
    open('later', onRequest),
    done('first', { closedAt: 10 }),
    done('last', { closedAt: 20, closedReason: 'landed' }),
    done('answered', { kind: 'question', closedReason: 'answered' }),
    taskRow('dropped', { status: 'dropped', activity: null, closedReason: 'cancelled' }),
  ]);
  // urgent is the youngest in the queue, created at 9, but its priority 1 puts it first; old at 1
  // and late at 5 follow by age. waits has needsYou but no card, so it counts as working. answered
  // and dropped belong to no group.
  assert.deepEqual(groups, {
    waiting: 'asks',
    working: 'runs waits',
    queued: 'urgent old late',
    backlog: 'back later',
    landed: 'last first',
  });
});

test('a tree stands together where somebody works in it', () => {
  const top = open('top', { startPolicy: 'on-request' });
  const parts = [open('b', { ...part, createdAt: 2 }), taskRow('a', { ...part, createdAt: 1 })];
  // a is being worked on, so its whole tree moves to working: topOf leads from both a and b to
  // top. Without a, each task keeps its own group, and b isn't nested under a parent that lists
  // elsewhere.
  assert.deepEqual(listed([...parts, top]), { working: 'top -a -b' });
  assert.deepEqual(listed([open('b', part), top]), { queued: 'b', backlog: 'top' });
  assert.deepEqual(listed([open('b', part), open('top')]), { queued: 'top -b' });
  const asks = taskRow('asks', { ...part, waitingCardId: 'card' });
  const below = open('below', { parentId: 'a' });
  // asks waits on a card and d is finished, so neither is among the ongoing tasks that move to
  // working, and both stand at depth 0 in their own groups. below is a part of a, which gives it
  // two dashes.
  assert.deepEqual(listed([top, ...parts, asks, below, done('d', part)]), {
    waiting: 'asks',
    working: 'top -a --below -b',
    landed: 'd',
  });
});

test('a pinned tree stands together at the top, without what is finished', () => {
  const pinnedAt = 1;
  const top = taskRow('top', { pinnedAt });
  const finished = done('done', part);
  const under = open('under', { parentId: 'done', createdAt: 3 });
  const own = taskRow('own', { ...part, createdAt: 4 });
  const ofOwn = open('ofOwn', { parentId: 'own', startPolicy: 'on-request' });
  const dropped = taskRow('dropped', { ...part, status: 'dropped', activity: null });
  const tree = [top, finished, under, own, ofOwn, dropped, taskRow('else')];
  // under is a part of done, which is finished and not pinned, so rowAbove climbs past it to top
  // and under gets depth 1. ofOwn would be backlog by itself, yet its home is working because
  // somebody works in the tree.
  assert.deepEqual(listed(tree), {
    pinned: 'top (working) -under (working) -own (working) --ofOwn (working)',
    working: 'else',
    landed: 'done',
  });
  const pinnedParts = tree.map((task) => (['own', 'done'].includes(task.id) ? { ...task, pinnedAt } : task));
  // A pin of its own keeps done in the tree, after the open own, and under nests below it again.
  // Split at ' -', the last piece is '-under (working)', so done is the one before.
  assert.deepEqual(listed(pinnedParts).pinned?.split(' -').at(-2), 'done (landed)');
  assert.equal(listed(pinnedParts).landed, undefined);
  const unpinned = [{ ...top, pinnedAt: null }, { ...own, pinnedAt }, ofOwn];
  assert.deepEqual(listed(unpinned), { pinned: 'own (working) -ofOwn (working)', working: 'top' });
  // Neither top nor own matches, so ofOwn rises to depth 0. Its home stays working, since homes
  // are worked out before the filter applies.
  assert.deepEqual(listed(tree, { query: 'ofown' }), { pinned: 'ofOwn (working)' });
});

test('search finds keys and titles, whatever the quotes', () => {
  const tasks = [
    open('web-2', { title: 'Row chrome' }),
    open('scr-4', { title: 'The captain’s “Later” list', projectId: 'scr' }),
    open('web-3', { title: "Don't blink" }),
  ];
  const found = [
    ['web-2', 'web-2'],
    [' SCR-', 'scr-4'],
    ['row chrome', 'web-2'],
    ["captain's", 'scr-4'],
    ['"later"', 'scr-4'],
    ['don’t', 'web-3'],
  ];
  for (const [query = '', id] of found) assert.equal(listed(tasks, { query }).queued, id, query);
  assert.deepEqual(listed(tasks, { query: 'nothing' }), {});
  assert.equal(listed(tasks, { projectId: 'scr' }).queued, 'scr-4');
  const filter = { ...ALL, query: 'web' };
  const older = [done('web-1', { closedAt: 1 }), done('web-0', { closedAt: 2 }), ...tasks, done('app-1')];
  assert.deepEqual(
    earlierRowsOf(older, rowsOf({ tasks }, filter), filter).map(({ task }) => task.id),
    ['web-0', 'web-1'],
  );
});

test('chips offer the projects that have rows, and the tags of one project with what they show', () => {
  const web = project('WEB', ['ios', 'alpha', 'docs']);
  const scratch = project('SCR');
  const tagged = (name: string, count: number) =>
    Array.from({ length: count }, (_, place) =>
      open(`${name}${place}`, { projectId: 'web', tags: [tag(name)] }),
    );
  const tasks = [
    ...tagged('alpha', 4),
    ...tagged('ios', 2),
    open('bare', { projectId: 'web' }),
    open('scratch', { projectId: 'scr' }),
    done('ended', { projectId: 'web', tags: [tag('docs')] }),
  ];
  const board: PanelTaskBoard = { at: 0, tasks, projects: [web, scratch, project('EMPTY')] };
  assert.deepEqual(projectChipsOf(board), [
    { id: null, key: 'All projects' },
    { id: 'web', key: 'WEB' },
    { id: 'scr', key: 'SCR' },
  ]);
  assert.deepEqual(projectChipsOf({ ...board, projects: [web] }), []);
  const chips = (filter: Partial<TaskFilter> = {}, projects = board.projects) =>
    tagChipsOf({ ...board, projects }, { ...ALL, ...filter }).map(({ name, count }) => `${name} ${count}`);
  // ended is closed, so docs counts 0. With no project in focus, the untagged count takes in both
  // bare and scratch; focus on web leaves 1. The chip for all tags carries no count, hence the
  // undefined.
  assert.deepEqual(chips(), ['All tags undefined', 'alpha 4', 'docs 0', 'ios 2', 'No tag 2']);
  assert.equal(chips({ projectId: 'web' }).at(-1), 'No tag 1');
  assert.deepEqual(chips({ projectId: 'scr' }), []);
  assert.deepEqual(chips({}, [web, project('APP', ['x'])]), []);

  assert.equal(listed(tasks, { tag: 'ios' }).queued, 'ios0 ios1');
  assert.equal(listed(tasks, { tag: NO_TAG }).queued, 'bare scratch');
});

test('by tag, a closed tag still lists what waits on the captain', () => {
  const [a, b] = [tag('a'), tag('b')];
  const rows = rowsOf(
    {
      tasks: [
        open('later', { startPolicy: 'on-request', tags: [a] }),
        taskRow('asks', { waitingCardId: 'card', tags: [a, b] }),
        taskRow('runs'),
        taskRow('pinned', { pinnedAt: 1, tags: [a] }),
        done('done', { tags: [a] }),
      ],
    },
    ALL,
  );
  // asks has both tags and stands in both groups. Under a it precedes later, since waiting rows
  // come before backlog whatever the input order. pinned and done carry tag a but are left out.
  const groups = tagGroupsOf(rows, project('P', ['b', 'a']));
  assert.deepEqual(
    groups.map(({ group, name, rows: each }) => [group, name, each.map(({ task }) => task.id).join(' ')]),
    [
      ['tag:a', 'a', 'asks later'],
      ['tag:b', 'b', 'asks'],
      ['tag:none', 'No tag', 'runs'],
    ],
  );
  const isOpen = (group: ListedGroupKey) => group === 'tag:b';
  const shown = byTagGroupsOf(rows, groups, isOpen).map((each) => [each.group, shownTaskIds(each).join(' ')]);
  // Only tag:b is open. tag:a still shows asks but hides later, tag:none hides runs, and pinned
  // shows its row although isOpen is false for it.
  assert.deepEqual(shown, [
    ['pinned', 'pinned'],
    ['tag:a', 'asks'],
    ['tag:b', 'asks'],
    ['tag:none', ''],
    ['landed', ''],
  ]);
  assert.deepEqual(
    byStatusGroupsOf(rows, () => false).map(({ group, open: isShown }) => `${group} ${isShown}`),
    ['pinned true', 'waiting true', 'working true', 'backlog false', 'landed false'],
  );
});

test('a row has one short word where its group leaves something open', () => {
  const checks = { state: 'active', reason: 'checks' } as const;
  // The pairs fix what wins when several things hold: batch over checks, blocked over held, and a
  // waiting card over held.
  const words: readonly (readonly [PanelTaskRow, string | undefined])[] = [
    [taskRow('a'), undefined],
    [taskRow('a', { workPosture: { ...checks, batch: 'waiting' } }), 'batch'],
    [taskRow('a', { workPosture: checks }), 'checks'],
    [taskRow('a', { activity: 'interrupted' }), 'stopped'],
    [open('a', { flags: { ...FLAGS, blocked: true, held: true } }), 'blocked'],
    [open('a', { flags: { ...FLAGS, held: true }, waitingCardId: 'card' }), undefined],
    [done('a'), undefined],
  ];
  for (const [task, word] of words) assert.equal(wordOf(task), word);
});

test('finished tasks that the read left out are counted, of all projects or of one', () => {
  // Three ids for web and one for app make 4. A project without an entry and a read without
  // closedLeftOut both give 0.
  const closedLeftOut = { done: { web: ['a', 'b', 'c'], app: ['d'] } };
  assert.equal(leftOutDone({ closedLeftOut }), 4);
  assert.equal(leftOutDone({ closedLeftOut }, 'app'), 1);
  assert.equal(leftOutDone({ closedLeftOut }, 'other'), 0);
  assert.equal(leftOutDone({}), 0);
});
