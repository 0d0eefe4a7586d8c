/*
 * Checks that the views of a task agree: its status line, its group on the panel, the notice on
 * its record, its buttons and its moves. Most tests are tables, where each case lays a few fields
 * over one bare open task and states the expected words. The shared fixtures are spread and not
 * changed, so the cases stay independent. Tests of the panel and of parents build full rows with
 * taskRow instead.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { taskRow } from '../../../test/standins/taskRow.ts';
import type { CardAction } from '../cards/actions.ts';
import type { TaskView } from '../records/taskBoard.ts';
import { nowCountsLine, nowGroupOf, onRail } from './nowPanel.ts';
import { withPartsStatus } from './partsStatus.ts';
import { type AttendedTask, recordAttentionOf } from './recordAttention.ts';
import { recordBarOf } from './recordBar.ts';
import { taskMovesOf } from './taskMoves.ts';
import { type TaskStatusInput, taskStatusLabel, taskStatusOf } from './taskPresentation.ts';
import { presentTask, taskWaitStatus, type WaitingTask, waitChainWords } from './taskWaits.ts';

const FLAGS = { blocked: false, held: false, needsYou: false, ready: false };
/**
 * A work task that was never started and waits in the backlog. A case that changes nothing is read
 * by these values.
 */
const open = {
  key: 'WEB-1',
  kind: 'work',
  status: 'open',
  activity: null,
  closedReason: null,
  startPolicy: 'on-request',
  flags: FLAGS,
  waitingCardId: null,
  children: { total: 0, closed: 0, closedIds: [] },
  startedAt: null,
  backlogSince: null,
  blockedBy: [],
  outcomeSummary: null,
} as const satisfies Partial<TaskView>;
/**
 * The same task once started; startPolicy stays 'on-request', which no longer decides its mark.
 */
const running = { ...open, status: 'active', activity: 'running', startedAt: 1 } as const;
/**
 * Sets the counts alone: closedIds stays empty even where closed is above zero.
 */
const parts = (total: number, closed = 0) => ({ children: { total, closed, closedIds: [] } });
const blocked = { flags: { ...FLAGS, blocked: true } };
const held = { flags: { ...FLAGS, held: true } };
const checks = { workPosture: { state: 'active', reason: 'checks' } } as const;

test('a task reads the same wherever it is shown', () => {
  // Each case gives the task, its whole status line and, where there is one, the wait. The first
  // combines done, a card and an interruption to show that closing outranks both. captainWait
  // alone leaves the task at Working, since the status goes by the card and the posture.
  const cases: readonly (readonly [Partial<TaskStatusInput> & object, string, string?])[] = [
    [{ ...running, status: 'done', waitingCardId: 'c', activity: 'interrupted' }, 'Done'],
    [{ ...running, waitingCardId: 'c' }, 'Waiting on you'],
    [{ ...running, captainWait: true }, 'Working'],
    [
      { ...running, activity: 'interrupted', workPosture: { state: 'active', reason: 'job' } },
      'Working · Background work continues',
      'job',
    ],
    [
      { ...running, activity: 'interrupted', workPosture: { state: 'unknown', reason: 'unobserved' } },
      'Interrupted',
    ],
    [{ ...running, captainWait: true, ...checks }, 'Working · Waiting for checks', 'checks'],
    [
      { ...running, workPosture: { ...checks.workPosture, batch: 'paused' } },
      'Working · Waiting for the batch check',
      'batch',
    ],
    [{ ...running, workPosture: { state: 'active', reason: 'guidance' } }, 'Working · A reply is queued'],
    [
      { ...running, captainWait: true, workPosture: { state: 'idle', reason: 'captain' } },
      'Idle · Work is paused',
    ],
    [{ ...running, workPosture: { state: 'idle', reason: 'checks' } }, 'Idle · Waiting for checks'],
    [{ ...running, ...parts(3) }, 'Working'],
    [{ ...open, ...parts(3, 1) }, 'Backlog · Its 3 parts do the work'],
    [{ ...open, ...parts(1), startPolicy: 'when-ready' }, 'Queued · Its 1 part does the work'],
    [{ ...open, ...parts(3), ...held }, 'Backlog · Held'],
    [{ ...open, ...parts(3), partsStatus: 'working' }, 'Working · Its 3 parts do the work'],
    [
      {
        ...open,
        ...parts(3),
        partsStatus: 'waiting',
        queueWait: { line: 'Waiting for its parts', since: 1 },
      },
      'Waiting on you · Waiting for its parts',
    ],
    [
      { ...running, place: { name: 'Studio', reach: 'out-of-reach', updating: true, noNewWork: true } },
      'Working · Studio is updating',
    ],
    [{ ...running, place: { name: 'Studio', reach: 'out-of-reach' } }, 'Working · Studio is out of reach'],
  ];
  for (const [task, label, wait] of cases) {
    // Laying a running case over open again changes nothing; it fills the base for a case that
    // gives only some fields.
    const reading = taskStatusOf({ ...open, ...task });
    assert.deepEqual([taskStatusLabel(reading), reading.wait], [label, wait]);
  }
});

test('a row lists where the captain looks for it', () => {
  // A card outranks the backlog, so the second row moves from 'backlog' to 'waiting'. An answered
  // task is in no group unless it carries an answerNoteId, which puts it among the waiting.
  const groups: readonly (readonly [Parameters<typeof nowGroupOf>[0], string | undefined])[] = [
    [{ ...running, backlogSince: 5 }, 'backlog'],
    [{ ...running, backlogSince: 5, waitingCardId: 'c' }, 'waiting'],
    [running, 'working'],
    [{ ...open, ...blocked, startPolicy: 'when-ready' }, 'queued'],
    [{ ...open, status: 'done', closedReason: 'merged' }, 'landed'],
    [{ ...open, status: 'done', closedReason: 'answered' }, undefined],
    [{ ...open, status: 'done', closedReason: 'answered', answerNoteId: 'n' }, 'waiting'],
    [{ ...open, status: 'dropped', closedReason: 'discarded' }, undefined],
  ];
  for (const [row, group] of groups) assert.equal(nowGroupOf(row), group);
});

test('the panel of tasks stands on its rail while the board holds any, and counts what waits and what is under way', () => {
  // A closed question still keeps the panel on its rail, yet adds to neither count.
  const answered = taskRow('a', {
    kind: 'question',
    status: 'done',
    closedReason: 'answered',
    activity: null,
  });
  // The row with a card counts as waiting and not also as working, hence 1 and 2 out of three
  // rows.
  const tasks = [taskRow('b'), taskRow('c'), taskRow('d', { waitingCardId: 'card' })];
  assert.ok(onRail({ tasks: [answered] }));
  assert.equal(nowCountsLine({ tasks: [answered] }), '0 waiting · 0 working');
  assert.equal(nowCountsLine({ tasks }), '1 waiting · 2 working');
  // A closed task that was left out of the rows still counts as held, by its id. An empty list of
  // ids does not.
  assert.ok(onRail({ tasks: [], closedLeftOut: { done: { web: ['a'] } } }));
  assert.ok(!onRail({ tasks: [], closedLeftOut: { done: { web: [] } } }));
  assert.ok(!onRail({ tasks: [] }));
});

test('a record says first what keeps its task from going on', () => {
  const says = (task: Partial<AttendedTask>) => {
    // A task with nothing to say gives undefined; the empty object lets it be taken apart all the
    // same, and says then returns undefined too.
    const { title, guidance, urgent, danger } = recordAttentionOf({ ...open, ...task }, 1_000) ?? {};
    return title && [title, guidance, urgent, danger];
  };
  const problem = 'The connection dropped - try again.';
  assert.deepEqual(says({ ...running, activity: 'interrupted', problem }), [
    'Work was interrupted',
    problem,
    true,
    true,
  ]);
  // The same problem text is urgent for interrupted work but not for a task already closed as
  // failed; both are marked as danger.
  assert.deepEqual(says({ status: 'dropped', closedReason: 'failed', problem }), [
    'Task failed',
    problem,
    false,
    true,
  ]);
  // The dependency is named even though a card waits too, while the next case shows that a held
  // task with a card says nothing here.
  assert.equal(says({ blockedBy: ['DEMO-38'], waitingCardId: 'c', ...blocked })?.[0], 'Waiting on DEMO-38');
  assert.equal(says({ waitingCardId: 'c', ...held }), undefined);
  // Checks under way silence the notice, although the task is held and captainWait is set.
  assert.equal(says({ ...running, captainWait: true, ...held, ...checks }), undefined);
  // The blocked flag with no key in blockedBy is the case of a dependency that was dropped.
  assert.deepEqual(says(blocked), [
    'A task it waits on was dropped',
    'Ask your steerwright about its dependencies before starting.',
    false,
    false,
  ]);
  assert.equal(says({ ...running, captainWait: true })?.[1], 'No reason has been reported yet.');
  const waits = [{ id: 'dependency:1', kind: 'dependency', label: 'WEB-2', since: 500 }];
  // String turns a missing title into text, so that the match fails with a plain message and the
  // types agree.
  const chained = String(
    says({ blockedBy: ['WEB-2'], waits, waitChain: { on: 'WEB-2', end: 'WEB-9' } })?.[0],
  );
  // Matched up to the time alone, since its written form is not what this test is about.
  assert.match(chained, /^Waiting on WEB-2, which waits on WEB-9 · wait recorded /);
  // An update is told before a time: until is set here and must not show.
  assert.equal(
    waitChainWords({ on: 'A', update: true, until: 5 }, 1),
    "Waiting on A, which waits for a computer's update",
  );
  // Both times, 500 and the 1,000 given as now, fall on the same day, so the time is shown by its
  // hour alone.
  const decision = {
    ...running,
    waitingCardId: 'c',
    waits: [{ id: 'd', kind: 'decision', label: '', since: 500 }],
  };
  const merge: CardAction = { id: 'm', label: 'Merge', effect: { kind: 'settle', mode: 'merge' } };
  const card = { id: 'c', actions: [merge] };
  // Follows the path of a surface: presentTask looks up the card and notes whether it merges, then
  // taskWaitStatus puts the reason for the decision in place of the status's own.
  const reasonOf = (task: WaitingTask, cards: Parameters<typeof presentTask>[1]) =>
    taskWaitStatus(presentTask(task, cards), taskStatusOf(task), 1_000).reason;
  assert.match(reasonOf(decision, [card]), /^Waiting for your merge · wait recorded /);
  // The same card without its merge action asks for a decision instead.
  assert.match(reasonOf(decision, [{ ...card, actions: [] }]), /^Waiting for your decision · wait recorded /);
  const posture = { state: 'idle', reason: 'captain' } as const;
  // With no card and a posture that waits for the captain, the reason is emptied, so the status
  // does not repeat what the record says above its facts.
  assert.equal(reasonOf({ ...decision, waitingCardId: null, workPosture: posture }, []), '');
});

test('a parent stands as its open parts do, however deep they lie', () => {
  const row = (id: string, more: Partial<TaskView> = {}) => taskRow(id, more);
  // One part is closed and one open, and the count in the words is still 2.
  const children = { total: 2, closed: 1, closedIds: ['old'] };
  // On its own this parent would read as Backlog, so another mark must come from below.
  const parent = { status: 'open', activity: null, startPolicy: 'on-request', children } as const;
  const top = row('top', parent);
  const middle = row('middle', { ...parent, parentId: 'top' });
  // Places the changing part two levels under top, with middle between them, so a reading that
  // looked at direct parts alone would miss it.
  const word = (part: Partial<TaskView>) => {
    const board = [
      top,
      middle,
      row('old', { parentId: 'top', status: 'done' }),
      row('part', { parentId: 'middle', ...part }),
    ];
    return taskStatusLabel(taskStatusOf(withPartsStatus(top, board)));
  };
  assert.equal(word({}), 'Working · Its 2 parts do the work');
  // The mark of the deep part reaches top, but no count of parts is added, as that reason belongs
  // to working parts.
  assert.equal(word({ waitingCardId: 'c' }), 'Waiting on you');
  assert.equal(word({ status: 'open', activity: null }), 'Backlog · Its 2 parts do the work');
});

test("a record's buttons, and the moves that lists offer, follow how the task stands", () => {
  // Writes the bar as one line of end, next and blocked. A missing entry shows as a dash, while a
  // blocked of false is printed as false.
  const bar = (task: object) => {
    const { end, next, blocked: isBlocked } = recordBarOf({ ...open, ...task }) ?? {};
    return [end, next, isBlocked].map((part) => part ?? '-').join(' ');
  };
  // The table pairs with the rules for moves. With 5 parts and 3 closed nothing is offered to
  // start, and an open task with a startedAt has no drop button. A block leaves the start button
  // there and sets the third word to true, whereas a hold on a queued task takes the button away.
  const bars: readonly (readonly [object, string])[] = [
    [{ status: 'done', waitingCardId: 'c' }, '- - -'],
    [{ status: 'dropped', closedReason: 'cancelled' }, '- start-again false'],
    [{ status: 'dropped', replacedBy: 'WEB-2' }, '- - -'],
    [{ kind: 'decision', waitingCardId: 'c' }, 'dismiss-question show-card false'],
    [{ kind: 'operation', waitingCardId: 'c' }, '- - false'],
    [{}, 'drop-task start false'],
    [blocked, 'drop-task start true'],
    [held, 'drop-task start false'],
    [{ startPolicy: 'when-ready', ...held }, 'drop-task - false'],
    [{ startPolicy: 'when-ready', ...blocked }, 'drop-task start true'],
    [{ ...parts(5, 3), ...blocked }, 'drop-task - false'],
    [{ startedAt: 5 }, '- start false'],
    [{ ...running, activity: 'interrupted', waitingCardId: 'c' }, 'stop-task show-card false'],
    [{ ...running, activity: 'idle', backlogSince: 9 }, 'stop-task continue false'],
    [{ ...running, activity: 'interrupted' }, 'stop-task continue false'],
    [{ ...running, captainWait: true }, 'stop-task - false'],
  ];
  // The task is passed as the message, so a failure shows which case broke.
  for (const [task, expected] of bars) assert.equal(bar(task), expected, JSON.stringify(task));
  // Keeps the names of the allowed moves, in the order of TASK_MOVES, which the expected lists
  // must follow.
  const allowed = (task: object) =>
    Object.entries(taskMovesOf({ ...open, ...task }) ?? {}).flatMap(([move, { ok }]) => (ok ? move : []));
  // Unqueue is missing because an on-request task is in the backlog already; stop and continue
  // need a started one.
  assert.deepEqual(allowed({}), ['start-task', 'drop-task', 'queue-task']);
  // The block refuses the start, and being queued refuses to queue again but allows the way back.
  assert.deepEqual(allowed({ ...blocked, startPolicy: 'when-ready' }), ['drop-task', 'unqueue-task']);
  // A running task refuses to continue, as it goes on already. It can return to the backlog
  // because backlogSince is null.
  assert.deepEqual(allowed(running), ['stop-task', 'unqueue-task']);
  assert.equal(taskMovesOf({ ...open, kind: 'question' }), undefined);
});
